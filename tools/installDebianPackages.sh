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

had_prosody=$(command -v prosody || true)
apt-get -o DPkg::Lock::Timeout=300 update -qq
apt-get -o DPkg::Lock::Timeout=300 install -qq --no-install-recommends "$@"
if [ -z "$had_prosody" ] && [ -e /lib/systemd/system/prosody.service ]; then
	systemctl disable prosody.service 2>/dev/null || true
fi
