import { KEEPALIVE_ENV } from '../launch-data/index.ts';

export const KEEPALIVE_LABEL = 'app.lumivane.desktop.keepalive';
const BUNDLE_ID = 'app.lumivane.desktop';
const THROTTLE_SECONDS = 30;

/**
 * Waits until the marked application is gone, and then becomes it. Whatever it can't use ends it with 0, since launchd
 * starts a job that fails again and again.
 */
export const watchScript = (poll = 5): string => `boot=$(/usr/sbin/sysctl -n kern.bootsessionuuid 2>/dev/null)
while [ -f "$2" ]; do
  pid= times= session=
  { IFS= read -r pid; IFS= read -r times; IFS= read -r session; } 2>/dev/null <"$2"
  case $pid in '' | 0 | *[!0-9]*) exit 0 ;; esac
  gone=
  if [ -n "$boot" ] && [ -n "$session" ] && [ "$boot" != "$session" ]; then gone=1; fi
  kill -0 "$pid" 2>/dev/null || gone=1
  if [ -n "$gone" ]; then
    if [ -f "$1" ] && [ -x "$1" ]; then exec "$1"; fi
    exit 0
  fi
  sleep ${poll}
done
exit 0
`;

const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

type Value = string | number | boolean | string[] | { [key: string]: Value };

function property(value: Value, indent: string): string {
  const inner = `${indent}\t`;
  if (typeof value === 'string') return `${indent}<string>${escaped(value)}</string>\n`;
  if (typeof value === 'number') return `${indent}<integer>${value}</integer>\n`;
  if (typeof value === 'boolean') return `${indent}<${value}/>\n`;
  if (Array.isArray(value))
    return `${indent}<array>\n${value.map((item) => property(item, inner)).join('')}${indent}</array>\n`;
  const entries = Object.entries(value).map(([key, item]) => `${inner}<key>${key}</key>\n${property(item, inner)}`);
  return `${indent}<dict>\n${entries.join('')}${indent}</dict>\n`;
}

/** The launch agent's property list: the same text for the same paths. */
export const keepAlivePlist = (exe: string, marker: string): string =>
  `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
${property(
  {
    Label: KEEPALIVE_LABEL,
    ProgramArguments: ['/bin/sh', '-c', watchScript(), KEEPALIVE_LABEL, exe, marker],
    EnvironmentVariables: { [KEEPALIVE_ENV]: '1' },
    RunAtLoad: true,
    KeepAlive: { SuccessfulExit: false },
    ThrottleInterval: THROTTLE_SECONDS,
    ProcessType: 'Interactive',
    LimitLoadToSessionType: 'Aqua',
    // The process of a restart must outlive the one that it replaces.
    AbandonProcessGroup: true,
    AssociatedBundleIdentifiers: [BUNDLE_ID],
  },
  '',
)}</plist>
`;

const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;

/** A program that starts the application as this process was started, and does nothing once that has moved away. */
export const starterScript = ([program = '', ...args]: string[], entry: string): string =>
  `#!/bin/sh
[ -x ${quoted(program)} ] && [ -f ${quoted(entry)} ] || exit 0
exec ${[program, ...args, entry].map(quoted).join(' ')}
`;
