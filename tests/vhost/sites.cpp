/*
 * Sets sites for the web server, reads them back and asks a running Apache for their pages.
 * SetSites and Sites turn the library's linked lists into vectors and text, so a test can compare
 * a whole set at once. A set is accepted or refused as a whole, and one that is refused leaves the
 * earlier one in place.
 */
#include <netinet/in.h>
#include <sys/wait.h>
#include <tebosdk/vhost.h>

#include "tests/test.h"

namespace {

constexpr char kFolder[] = "/etc/httpd/sites-enabled-user/";

struct Site {
  int type, port;
  const char *name, *folder;
};

// Links the sites in the order given and passes them on in one call. An empty vector passes a null
// list, which removes all sites. The strings are duplicated so that the list doesn't point to
// literals when it is freed.
int SetSites(const std::vector<Site> &sites) {
  TEBO_VHOST_INFO *list = nullptr;
  for (const Site &site : sites) {
    TEBO_VHOST_INFO *one = TEBOVHostCreate();
    CHECK(one);
    one->type = site.type, one->port = site.port;
    one->serverName = strdup(site.name), one->documentFolder = strdup(site.folder);
    TEBOVHostAppend(&list, one);
  }
  const int result = TEBOVHostInfoAllSet(list, 0);
  TEBOVHostFree(list);
  return result;
}

// Gives the returned count and then type:port:name:folder for each site, as in "1
// 0:8080:blog:blog". Damaged files give just "-1".
std::string Sites() {
  TEBO_VHOST_INFO *list = nullptr;
  std::string text = std::to_string(TEBOVHostInfoALLGet(&list));
  for (const TEBO_VHOST_INFO *site = list; site; site = site->next)
    text += Format(" %d:%d:%s:%s", site->type, site->port, site->serverName, site->documentFolder);
  TEBOVHostFree(list);
  return text;
}

}  // namespace

TEST("the web server shows each site by its name and port") {
  Put("/etc/teboinfo.conf", "httpport=\"8000\"\nhttpsport=\"8443\"\n");
  // Apache is told to listen on 80, 443, 8000 and 8443 only. Pages from 8080 and 8081 therefore
  // show that the library's files open those ports themselves.
  Shell(
      "mkdir -p /volume1/web /var/services /run/apache2 /run/lock; ln -s /volume1/web /var/services/web; mkdir -p " +
      std::string(kFolder) +
      "; openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=nas -keyout /etc/key.pem -out /etc/cert.pem 2> /dev/null; "
      "a2enmod -q ssl > /dev/null; a2dissite -q 000-default > /dev/null; printf 'Listen 80\\nListen 443\\nListen "
      "8000\\n"
      "Listen 8443\\n' > /etc/apache2/ports.conf");
  Put("/etc/apache2/conf-enabled/sites.conf",
      "ServerName nas\nSSLCertificateFile /etc/cert.pem\nSSLCertificateKeyFile /etc/key.pem\n"
      "<Directory /var/services/web>\nRequire all granted\n</Directory>\n"
      "IncludeOptional /etc/httpd/sites-enabled-user/*.conf-user\n");
  const std::vector<Site> sites = {{VHOST_HTTP, 80, "blog.example", "my blog"},
                                   {VHOST_HTTP, 8080, "wiki", "wiki"},
                                   {VHOST_HTTP, 8080, "docs", "docs"},
                                   {VHOST_HTTPS, 8081, "shop", "shop"}};
  EQUAL(SetSites(sites), 0);
  const std::string all = "4 0:80:blog.example:my blog 0:8080:wiki:wiki 0:8080:docs:docs 1:8081:shop:shop";
  EQUAL(Sites(), all);
  EQUAL(Shell("stat -c '%u:%g %a' '/volume1/web/my blog'"), "1024:0 777\n");
  // Each folder's page holds the folder's name and the one at the top says none, so the answer
  // tells which site was chosen.
  Shell(
      "cd /volume1/web; echo none > index.html; for i in *; do [ ! -d \"$i\" ] || echo \"$i\" > \"$i/index.html\"; "
      "done; "
      "ip link set lo up; apache2ctl start");
  // The address is the machine itself and only the Host header names the site, so no name has to
  // be resolved. The certificate is self-signed, hence -k.
  const auto page = [](const char *host, const char *url) {
    return Shell(Format("curl -s -k --max-time 20 -H 'Host: %s' %s", host, url));
  };
  EQUAL(page("blog.example", "http://127.0.0.1/"), "my blog\n");
  // Apache gives an unknown name the first site of a port. That has to be the default one, or
  // strangers to port 80 would get the blog.
  EQUAL(page("another", "http://127.0.0.1/"), "none\n");
  EQUAL(page("another", "http://127.0.0.1:8000/"), "none\n");
  EQUAL(page("docs", "http://127.0.0.1:8080/"), "docs\n");
  EQUAL(page("shop", "https://127.0.0.1:8081/"), "shop\n");
  Shell("apache2ctl stop");

  // Takes port 90 for real, so that the site which asks for it below is refused because another
  // program listens there.
  const Fd other(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(90), .sin_addr = {}, .sin_zero = {}};
  CHECK(bind(other.Get(), reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 && listen(other.Get(), 1) == 0);
  // Each is wrong in one way. HTTPS can't share 8080 with plain sites, Docs is docs to a web
  // server, and a line break, quote, backslash or ${x} would change the meaning of the
  // configuration it is written to.
  for (const Site &bad :
       {Site{VHOST_HTTP, 0, "a", "a"}, Site{VHOST_HTTPS, 80, "a", "a"}, Site{VHOST_HTTPS, 8080, "a", "a"},
        Site{VHOST_HTTP, 8443, "a", "a"}, Site{VHOST_HTTP, 90, "a", "a"}, Site{2, 91, "a", "a"},
        Site{VHOST_HTTP, 91, "*", "a"}, Site{VHOST_HTTP, 91, "a\nListen 1", "a"}, Site{VHOST_HTTP, 91, "default", "a"},
        Site{VHOST_HTTP, 91, "a", "../a"}, Site{VHOST_HTTP, 91, "a", "a\""}, Site{VHOST_HTTP, 91, "a", ""},
        Site{VHOST_HTTP, 91, "a", "a\\"}, Site{VHOST_HTTP, 91, "a", "a${x}"}, Site{VHOST_HTTP, 8080, "Docs", "a"}}) {
    // The bad site comes after four good ones, so the comparison after the loop also shows that
    // none of a refused set is stored.
    std::vector<Site> more = sites;
    more.push_back(bad);
    EQUAL(SetSites(more), -1);
  }
  EQUAL(Sites(), all);
  EQUAL(SetSites({}), 0);
  EQUAL(Sites(), "0");
  EQUAL(Text(std::string(kFolder) + "httpd-vhost.conf-user"), "");
}

TEST("two who set and read sites at once leave those of one") {
  Shell("mkdir -p /volume1/web/a /var/services " + std::string(kFolder) + "; ln -s /volume1/web /var/services/web");
  // Each set has a plain and an encrypted site with neighbouring ports. A mixture of two sets,
  // such as 8080 with 8091, would equal neither expected text.
  const auto pair = [](int port) {
    return std::vector<Site>{{VHOST_HTTP, port, "a", "a"}, {VHOST_HTTPS, port + 1, "a", "a"}};
  };
  const std::string one = "2 0:8080:a:a 1:8081:a:a", two = "2 0:8090:a:a 1:8091:a:a";
  // One set is stored before the fork, so even the first read finds a complete one.
  EQUAL(SetSites(pair(8080)), 0);
  const pid_t other = fork();
  int failed = 0;
  for (int i = 0; i < 100; i++) {
    // Both processes run this loop, the child with 8080 and the test with 8090.
    failed += SetSites(pair(other == 0 ? 8080 : 8090)) != 0;
    const std::string now = Sites();
    failed += now != one && now != two;
  }
  // The child counts in its own copy of the variable, so its failures reach the test only through
  // the exit status.
  if (other == 0) _exit(failed != 0);
  int status;
  CHECK(waitpid(other, &status, 0) == other);
  EQUAL(status, 0);
  EQUAL(failed, 0);
}

TEST("sites of older files are read, and damaged files are refused") {
  const std::string plain = std::string(kFolder) + "httpd-vhost.conf-user";
  // Left without its closing tag, so that the cases below can close it once, twice or not at all.
  const std::string site = "<VirtualHost *:8080>\nServerName blog:8080\nDocumentRoot /var/services/web/blog\n";
  Put(std::string(kFolder) + "httpd-ssl-vhost.conf-user", "");
  // Only the blog counts as a site, and its name loses the port. The block named * and the one
  // without a folder are passed over.
  Put(plain,
      "Listen 8080\nNameVirtualHost *:8080\n<VirtualHost *:80>\nServerName *\nDocumentRoot /var/services/web\n"
      "</VirtualHost>\n" +
          site + "</VirtualHost>\n# end\n<VirtualHost *:81>\nServerName x\n</VirtualHost>\n");
  EQUAL(Sites(), "1 0:8080:blog:blog");
  int ports[2];
  // Gives 1 for a file with one Listen line, though its blocks name three ports.
  EQUAL(TEBOVHostPortGet(plain.c_str(), ports, 2), 1);
  // A block that begins inside another, a closing tag too many, and a name outside any block: each
  // makes the whole file unreadable rather than giving part of its sites.
  for (const std::string &bad :
       {site + site, site + "</VirtualHost>\n</VirtualHost>\n", std::string("ServerName a\n")}) {
    Put(plain, bad);
    EQUAL(Sites(), "-1");
  }
}
