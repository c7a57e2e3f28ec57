#!/bin/sh
# Runs Debian's nslcd as the appliance's client of a directory: S11nslcd.sh start|stop|restart
#
# It stops at settings that it doesn't know, and wants the password in its own configuration, which only root may read.
client=/usr/tebo/etc/nslcd.conf secret=/usr/tebo/etc/private/ldap.secret pid=/run/nslcd/nslcd.pid

# One that still ends would take the files of the next one along: its own is the last that it removes.
stop() {
  old=$(cat $pid 2> /dev/null) && [ "$old" ] && kill "$old" 2> /dev/null && {
    for _ in $(seq 100); do
      [ -e $pid ] && kill -0 "$old" 2> /dev/null || break
      sleep 0.05
    done
    [ ! -e $pid ] || kill -KILL "$old" 2> /dev/null
  }
  rm -f $pid /run/nslcd.pid
}

start() {
  install -d -o nslcd -g nslcd /run/nslcd
  umask 077
  {
    printf 'uid nslcd\ngid nslcd\n'
    grep -v -i -E '^(uid|gid|login_suffix|bindpw)([[:blank:]]|$)' $client
    [ ! -s $secret ] || printf 'bindpw %s\n' "$(head -n 1 $secret)"
  } > /etc/nslcd.conf.new && mv /etc/nslcd.conf.new /etc/nslcd.conf && nslcd && ln -s nslcd/nslcd.pid /run/nslcd.pid
}

case $1 in
  start) start ;;
  stop) stop ;;
  restart) stop && start ;;
  *) exit 2 ;;
esac
