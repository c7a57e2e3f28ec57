#!/bin/sh
# Runs Debian's CUPS as the appliance's print server: S55cupsd.sh start|stop|restart|reload
pid=/run/cups/cupsd.pid

running() { [ -s $pid ] && kill -0 "$(cat $pid)" 2> /dev/null; }
start() { running || { mkdir -p /run/cups && /usr/sbin/cupsd; }; }
stop() {
  running && kill "$(cat $pid)" && while running; do sleep 0.05; done
  rm -f $pid
}

case $1 in
  start) start ;;
  stop) stop ;;
  restart) stop && start ;;
  reload) running && kill -HUP "$(cat $pid)" ;;
  *) exit 2 ;;
esac
