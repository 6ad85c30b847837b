#!/usr/bin/env bash
# installDebianPackages.sh NAME...  Run as root. Installs the packages and leaves no system service started,
# now or at the next boot: the project runs its own.
set -euo pipefail
export DEBIAN_FRONTEND=noninteractive

exec 9< /var/lib/apt && flock 9                   # two clones may be set up at once

made=
if [ ! -e /usr/sbin/policy-rc.d ]; then           # 101: an installation may start no service
	printf '#!/bin/sh\nexit 101\n' > /usr/sbin/policy-rc.d
	chmod +x /usr/sbin/policy-rc.d
	made=1
fi
trap '[ -z "$made" ] || rm -f /usr/sbin/policy-rc.d' EXIT

new_services=
for service in prosody:prosody coturn:turnserver nginx:nginx; do
	command -v "${service#*:}" > /dev/null || new_services+=" ${service%:*}"
done
apt-get -o DPkg::Lock::Timeout=300 update -qq
apt-get -o DPkg::Lock::Timeout=300 install -qq --no-install-recommends "$@"
for service in $new_services; do
	[ ! -e "/lib/systemd/system/$service.service" ] || systemctl disable "$service.service" 2> /dev/null || true
done
