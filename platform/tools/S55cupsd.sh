#!/bin/sh
# Runs Debian's CUPS as the appliance's print server: S55cupsd.sh start|stop|restart|reload
pid=/run/cups/cupsd.pid

# CUPS misses a signal that comes just before it waits for work.
stop() {
  while kill "$(cat $pid 2> /dev/null)" 2> /dev/null; do sleep 0.1; done
  rm -f $pid
}
start() { kill -0 "$(cat $pid 2> /dev/null)" 2> /dev/null || { mkdir -p /run/cups && /usr/sbin/cupsd; }; }

case $1 in
  start) start ;;
  stop) stop ;;
  restart) stop && start ;;
  reload) kill -HUP "$(cat $pid)" ;;
  *) exit 2 ;;
esac
