# Builds the libraries, the tests and the programs around them.
#
#   make            the libraries, in build/lib
#   make demo       boots an emulated machine and shows what the library sees there
#   make test       all tests;  make test ONLY=disk  those whose name has the word
#   make test-faults   the same, and what tests spoil on purpose is spoiled at every step, not at a few
#   make test-power-cuts   the power goes at five moments of each long change of a storage space: takes hours
#   make test-journey   storage spaces live through new names, a restart, disks from elsewhere and unreadable sectors: ten minutes
#   make test-callers   the same, called by programs that are not root, speak German, ...
#   make test-monkey   back-ends change one machine at random for an hour (SECONDS=3600), while some of them are killed
#   make test-arm   the same for the appliance's processor
#   make check      format and lint (check-sources), and test-callers with the sanitizers (test-sanitizers)
#   make bench      measurements
#   make install    PREFIX=/usr/local  DESTDIR=
#
# A new source file, test or tool is found by its place alone: nothing here names it.

ifeq ($(MAKELEVEL),0)
MAKEFLAGS += -j$(shell nproc)
endif
BUILD ?= build
PREFIX ?= /usr/local
CROSS ?=
DEBUG ?= -g
CXX = $(CROSS)g++
VERSION = 1.0.0
MAJOR = $(firstword $(subst ., ,$(VERSION)))

CPPFLAGS = -I$(BUILD)/pch -Iinclude -Ilib -Iplatform -I. -isystem /usr/include/libxml2 -D_GNU_SOURCE \
  -D_FILE_OFFSET_BITS=64 -D_TIME_BITS=64
WARNINGS = -Wall -Wextra -Wshadow -Wformat=2 -Wno-format-nonliteral -Wno-missing-field-initializers -Wno-psabi -Wvla -Wcast-qual -Wundef -Werror
HARDENING = -D_FORTIFY_SOURCE=2 -fstack-protector-strong -fstack-clash-protection
# No exception leaves a library: without unwind tables one ends the process where it is thrown, and nothing throws but
# memory that has run out.
CXXFLAGS = -std=c++20 -O2 $(DEBUG) -fPIC -fvisibility=hidden -fno-exceptions -fno-rtti -fno-asynchronous-unwind-tables \
  -ffunction-sections -fdata-sections $(WARNINGS) $(HARDENING) $(SANITIZE)
LDFLAGS = -Wl,-z,relro,-z,now,-z,defs,-Bsymbolic,--gc-sections,--as-needed $(SANITIZE) -L$(BUILD)/lib

# The libraries bring the C++ run-time along: they load a quarter faster. The sanitizers need the shared one.
RUNTIME = $(if $(SANITIZE),,platform/base/no_exceptions.cpp)
STATIC_RUNTIME = $(if $(SANITIZE),,-static-libstdc++ -static-libgcc)

# The libraries: their name, their sources, what they link with.
LIBRARIES = tebocore teboacl teboglusterfs teboflashcache tebosmtp tebosdk teboshare
tebocore_SOURCES = $(wildcard platform/core/*.cpp) $(RUNTIME)
teboacl_SOURCES = $(wildcard platform/acl/*.cpp)
teboglusterfs_SOURCES = $(wildcard platform/gluster/*.cpp)
teboflashcache_SOURCES = $(wildcard platform/flashcache/*.cpp) $(RUNTIME)
tebosmtp_SOURCES = $(wildcard platform/smtp/*.cpp) $(RUNTIME)
teboshare_SOURCES = $(wildcard platform/share/*.cpp) $(RUNTIME)
tebosdk_SOURCES = $(wildcard lib/*/*.cpp lib/common/*/*.cpp) $(RUNTIME)
tebocore_LINKS = -lsqlite3
teboacl_NEEDS = tebocore
teboacl_LINKS = -ltebocore
teboflashcache_NEEDS = tebocore
teboflashcache_LINKS = -ltebocore
tebosmtp_NEEDS = tebocore
tebosmtp_LINKS = -ltebocore
teboshare_NEEDS = tebosdk
teboshare_LINKS = -ltebosdk -ltebocore
tebosdk_NEEDS = tebocore teboacl teboglusterfs
tebosdk_LINKS = $(addprefix -l,$(tebosdk_NEEDS)) -lapparmor -lcrypt -lnettle -ljson-c -lsqlite3

TEST_SOURCES = $(wildcard tests/*.cpp tests/*/*.cpp)
PROGRAMS = $(patsubst %.cpp,$(BUILD)/%,$(wildcard examples/*.cpp platform/tools/*.cpp bench/*.cpp)) \
  $(patsubst %.c,$(BUILD)/%,$(wildcard examples/*.c))

say = @mkdir -p $(@D); echo '  $(1)'
# With UNITY set, the files of a folder are compiled as one, which takes a fifth of the time where all are to be compiled.
UNITY ?=
objects = $(if $(UNITY),$(patsubst %,$(BUILD)/obj/%UnifiedSource.o,$(sort $(dir $(1)))),$(patsubst %.cpp,$(BUILD)/obj/%.o,$(1)))
library = $(BUILD)/lib/lib$(1).so

all: $(foreach l,$(LIBRARIES),$(call library,$(l))) $(PROGRAMS)

$(BUILD)/obj/%.o: %.cpp
	$(call say,$<)
	@$(CXX) $(CPPFLAGS) $(CXXFLAGS) -MMD -MP -c $< -o $@

# The headers that every file of the library, or every test, begins with are compiled once. Each has a link beside its
# compiled form, for those who include it a second time.
$(BUILD)/pch/common/common.h: lib/common/common.h
$(BUILD)/pch/tests/test.h: tests/test.h
$(BUILD)/pch/%.h:
	@mkdir -p $(@D) && ln -srf $< $@
$(BUILD)/pch/common/common.h.gch: lib/common/common.h | $(BUILD)/pch/common/common.h
	$(call say,$<)
	@$(CXX) $(CPPFLAGS) $(CXXFLAGS) -w -MMD -MP -x c++-header $< -o $@
$(BUILD)/pch/tests/test.h.gch: tests/test.h | $(BUILD)/pch/tests/test.h
	$(call say,$<)
	@$(CXX) $(CPPFLAGS) $(CXXFLAGS) -w -MMD -MP -x c++-header $< -o $@
# Tests take longer to compile than to run.
$(call objects,$(TEST_SOURCES)) $(BUILD)/pch/tests/test.h.gch: CXXFLAGS += -O0 -U_FORTIFY_SOURCE
# With compiled headers, gcc warns of bounds in std::string that nothing oversteps: builds without them look for those.
ifndef UNITY
CXXFLAGS += -Wno-array-bounds -Wno-stringop-overflow
$(call objects,$(tebosdk_SOURCES)): $(BUILD)/pch/common/common.h.gch
$(call objects,$(TEST_SOURCES)): $(BUILD)/pch/tests/test.h.gch
endif

.SECONDEXPANSION:
$(BUILD)/obj/%/UnifiedSource.o: $$(wildcard $$*/*.cpp)
	$(call say,$*)
	@printf '#include "%s"\n' $(wildcard $*/*.cpp) > $(@:.o=.cpp)
	@$(CXX) $(CPPFLAGS) $(CXXFLAGS) -Wno-subobject-linkage -MMD -MP -c $(@:.o=.cpp) -o $@

define library_rules
$(call library,$(1)): $(call objects,$($(1)_SOURCES)) $(foreach l,$($(1)_NEEDS),$(call library,$(l))) platform/exports.map
	$$(call say,$$@)
	@$(CXX) -shared $(STATIC_RUNTIME) $(LDFLAGS) -Wl,-soname,lib$(1).so.$(MAJOR),--version-script=platform/exports.map,-rpath,'$$$$ORIGIN' \
	  $$(filter %.o,$$^) -o $$@.$(VERSION) $($(1)_LINKS)
	@ln -sf lib$(1).so.$(VERSION) $$@.$(MAJOR)
	@ln -sf lib$(1).so.$(MAJOR) $$@
endef
$(foreach l,$(LIBRARIES),$(eval $(call library_rules,$(l))))

# A program is linked when it changed itself, not with each change of the libraries.
LINK_PROGRAM = $(CXX) $(LDFLAGS) -Wl,-rpath,'$$ORIGIN/../lib' $(filter %.o,$^) -o $@ -ltebosdk $(tebosdk_LINKS)

# A high-availability package that tests install.
$(BUILD)/tests/libteboha.so: tests/ha/package/libteboha.cpp
	$(call say,$@)
	@$(CXX) $(CPPFLAGS) $(CXXFLAGS) -MMD -MP -MF $(BUILD)/obj/libteboha.d -shared $< -o $@

# With one place in memory it starts in half the time under the sanitizers.
$(BUILD)/tests/cases: $(call objects,$(TEST_SOURCES)) $(BUILD)/tests/libteboha.so | $(call library,tebosdk)
	$(call say,$@)
	@$(LINK_PROGRAM) -no-pie
$(BUILD)/%: $(BUILD)/obj/%.o | $(call library,tebosdk)
	$(call say,$@)
	@$(LINK_PROGRAM)
$(BUILD)/examples/%: examples/%.c | $(call library,tebosdk)
	$(call say,$@)
	@$(CROSS)gcc $(CPPFLAGS) -O2 -g -Wall -Wextra -Werror $(SANITIZE) $(LDFLAGS) -Wl,-rpath,'$$ORIGIN/../lib' $< -o $@ \
	  -ltebosdk $(tebosdk_LINKS)
.PRECIOUS: $(BUILD)/obj/%.o

-include $(shell find $(BUILD)/obj $(BUILD)/pch -name '*.d' 2> /dev/null)

demo:
	@tools/setup build test
	@$(MAKE) --no-print-directory all
	@examples/demo $(BUILD)

test:
	@tools/setup build test
	@$(MAKE) --no-print-directory all $(BUILD)/tests/cases
	@tests/interface $(BUILD)
	@tests/run $(BUILD) $(ONLY)

test-faults:
	@EVERY_FAULT=1 CASE_SECONDS=1800 $(MAKE) --no-print-directory test

# The library called by a program that is unlike the tests: tests/machine/other_caller.c tells how.
CALLER ?= user,umask,language,environment
LOCALE = $(abspath build/locale)
$(BUILD)/tests/other_caller.so: tests/machine/other_caller.c $(call library,tebosdk)
	$(call say,$@)
	@nm -D --defined-only $(call library,tebosdk) | sed -n 's/.* T \(.*\)/CALL(\1)/p' > $@.calls
	@gcc -O1 -Wall -Werror -shared -fPIC -DCALLS='"$(abspath $@.calls)"' $< -o $@
$(LOCALE)/de_DE.UTF-8:
	$(call say,$@)
	@localedef -i de_DE -f UTF-8 $@

test-callers:
	@tools/setup build test check
	@$(MAKE) --no-print-directory all $(addprefix $(BUILD)/tests/,cases other_caller.so) $(LOCALE)/de_DE.UTF-8
	@EMULATOR="env CALLER=$(CALLER) LOCPATH=$(LOCALE) LD_PRELOAD=$(abspath $(BUILD)/tests/other_caller.so)" NO_KERNEL=1 \
	  RESULTS=$(BUILD)/results-callers tests/run $(BUILD) $(ONLY)

test-power-cuts:
	@POWER_CUTS="$(CHANGE)" CASE_SECONDS=3600 $(MAKE) --no-print-directory test ONLY=power_cuts

test-journey:
	@JOURNEY=whole CASE_SECONDS=3600 $(MAKE) --no-print-directory test ONLY=spacechange/journey

test-monkey:
	@MONKEY_SECONDS=$(or $(SECONDS),3600) CASE_SECONDS=$(or $(SECONDS),3600)0 $(MAKE) --no-print-directory test ONLY=monkey/

test-arm:
	@tools/setup build test arm
	@$(MAKE) --no-print-directory BUILD=build/arm UNITY=1 CROSS=arm-linux-gnueabihf- DEBUG=-g1 all build/arm/tests/cases
	@EMULATOR=qemu-arm-static tests/run build/arm $(ONLY)

SOURCES = $(wildcard $(addsuffix /*.cpp,lib/* lib/common/* platform/* tests tests/* tests/ha/package examples bench))
HEADERS = $(wildcard $(addsuffix /*.h,include/* include/tebosdk/steps lib/* lib/common/* platform/* tests tests/*))

# With them, gcc takes values for uninitialized that are not: the plain build looks for those. Compiling takes half the time
# without much optimizing.
SANITIZERS = -Og -fsanitize=address,undefined -fno-sanitize-recover -Wno-maybe-uninitialized

check:
	@$(MAKE) --no-print-directory check-sources
	@$(MAKE) --no-print-directory test-sanitizers

check-sources:
	@tools/setup build check
	@tests/layout
	@clang-format --dry-run -Werror $(SOURCES) $(HEADERS)
	@$(MAKE) --no-print-directory lint

test-sanitizers:
	@$(MAKE) --no-print-directory BUILD=build/sanitized UNITY=1 DEBUG=-g1 SANITIZE="$(SANITIZERS)" test-callers

# A folder is looked at as one unit: clang goes into the files that a "UnifiedSource" includes as into any others. The
# names of helpers are unique within a folder. Programs stand alone.
ALONE = $(wildcard bench/*.cpp platform/tools/*.cpp)
FOLDERS = $(patsubst %/,%,$(sort $(dir $(filter-out $(ALONE),$(SOURCES)))))
TIDY = clang-tidy --quiet --config-file=.clang-tidy $(1) -- -std=c++20 -fno-exceptions $(CPPFLAGS) \
  -Xclang -analyzer-config -Xclang max-nodes=15000 > $@.log 2>&1 || { cat $@.log; exit 1; }
lint: $(FOLDERS:%=$(BUILD)/lint/%/all) $(ALONE:%=$(BUILD)/lint/%)
$(BUILD)/lint/%/all: $$(wildcard $$*/*.cpp) $(HEADERS) .clang-tidy
	$(call say,lint $*)
	@printf '#include "%s"\n' $(filter %.cpp,$^) > $(@D)/UnifiedSource.cpp
	@$(call TIDY,$(@D)/UnifiedSource.cpp)
	@touch $@
$(BUILD)/lint/%.cpp: %.cpp $(HEADERS) .clang-tidy
	$(call say,lint $<)
	@$(call TIDY,$<)
	@touch $@

bench:
	@tools/setup build test bench
	@$(MAKE) --no-print-directory all
	@bench/run $(BUILD)

INTO = $(DESTDIR)$(PREFIX)
FILL_IN = sed 's|@PREFIX@|$(PREFIX)|; s|@VERSION@|$(VERSION)|; s|@MAJOR@|$(MAJOR)|'

# The partitioning tool goes where the library looks for it, whatever the prefix.
install: all
	install -d $(addprefix $(INTO)/,include/tebosdk/steps lib/pkgconfig lib/cmake/tebosdk share/tebosdk)
	install -m 644 include/*.h $(INTO)/include
	install -m 644 include/tebosdk/*.h $(INTO)/include/tebosdk
	install -m 644 include/tebosdk/steps/*.h $(INTO)/include/tebosdk/steps
	cp -P $(BUILD)/lib/*.so* $(INTO)/lib
	$(FILL_IN) platform/package/tebosdk.pc > $(INTO)/lib/pkgconfig/tebosdk.pc
	$(FILL_IN) platform/package/tebosdk-config.cmake > $(INTO)/lib/cmake/tebosdk/tebosdk-config.cmake
	$(FILL_IN) platform/package/tebosdk-config-version.cmake > $(INTO)/lib/cmake/tebosdk/tebosdk-config-version.cmake
	install -m 644 platform/etc/syslog-ng.conf $(INTO)/share/tebosdk
	install platform/tools/usb-backend $(INTO)/share/tebosdk
	install -D platform/tools/sfdisk $(DESTDIR)/usr/libexec/tebosdk/sfdisk
	$(if $(DESTDIR),,ldconfig)

clean:
	rm -rf build

.PHONY: all demo test test-callers test-faults test-power-cuts test-journey test-monkey test-arm test-sanitizers check check-sources lint bench install clean
