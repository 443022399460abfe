/*
 * Builds the text of a macOS sandbox profile from a bot's folders and network choices. Reading
 * file contents, writing, outbound connections, Mach lookups and signals are first denied as a
 * whole and then opened for listed targets, while whatever no rule names stays allowed. The order
 * of the lines therefore decides the result, and moving one can open or close a folder.
 */
import { join } from 'node:path';
import { getFolder } from '@lumivane/runtime';
import { resolvedVaultRoot } from '../../library/index.ts';
import { realOf } from '../../workspace/index.ts';
import { developerTools, toolchainFolders } from './environment.ts';

/**
 * /etc is a link to /private/etc on macOS and the sandbox compares resolved paths, hence the
 * /private forms.
 */
const SYSTEM = [
  ...[
    '/System',
    '/usr',
    '/bin',
    '/sbin',
    '/Library',
    '/private/etc',
    '/private/var/db/timezone',
    '/private/var/select',
  ],
  ...['/dev', '/opt/homebrew', '/Applications/Xcode.app'],
];
const REFUSED_PROGRAMS = [
  ...[
    '/usr/bin/open',
    '/usr/bin/osascript',
    '/usr/bin/osacompile',
    '/bin/launchctl',
    '/usr/bin/pbcopy',
    '/usr/bin/pbpaste',
  ],
  ...['/usr/bin/security', '/usr/sbin/screencapture', '/usr/bin/shortcuts', '/usr/bin/automator'],
];
/**
 * Mach lookups are denied as a whole in the profile, so a service that a command needs has to
 * stand here. The prefix is added at the end: logd becomes com.apple.logd.
 */
const SERVICES = [
  ...[
    'system.opendirectoryd.libinfo',
    'system.opendirectoryd.membership',
    'system.notification_center',
    'system.logger',
  ],
  ...[
    'logd',
    'diagnosticd',
    'trustd',
    'trustd.agent',
    'SystemConfiguration.configd',
    'SystemConfiguration.DNSConfiguration',
  ],
].map((name) => `com.apple.${name}`);

/**
 * A folder named a"b becomes "a\"b". Unescaped, the quote would end the string early and turn the
 * rest of the name into rules.
 */
const quoted = (path: string) => `"${path.replace(/[\\"]/g, '\\$&')}"`;
/**
 * Gives one filter for each path, so subpath with /bin and /dev yields (subpath "/bin") (subpath
 * "/dev"). An empty array gives an empty string, and a rule without a filter applies to
 * everything, so lists that may be empty are checked for length before use.
 */
const list = (filter: string, paths: readonly string[]) => paths.map((path) => `(${filter} ${quoted(path)})`).join(' ');
const READ = 'file-read-data file-read-xattr';

export interface ProfileFolders {
  own: string;
  shared: string;
  tmp: string;
  read?: string[];
  net: boolean;
  /** The one port of this computer that may be reached. */
  localPort?: number;
  /** Folders inside the data folder that may be read all the same. */
  appRead?: string[];
}

/** Rules for macOS's `sandbox-exec`, in which a later one wins over an earlier one. */
export function botSandboxProfile({
  own,
  shared,
  tmp,
  read = [],
  net,
  localPort,
  appRead = [],
}: ProfileFolders): string {
  const roots = [own, shared, tmp].map(realOf);
  const tools = developerTools();
  const readable = [...new Set([...read, ...toolchainFolders(), ...(tools ? [tools] : [])].map(realOf))];
  const data = realOf(getFolder('userData'));
  const library = resolvedVaultRoot();
  // Denied after the roots have been opened for writing, so they stay closed even where a root
  // contains one of them. A root that lay inside one would lose its write access too.
  const protectedFolders = [join(data, 'bots'), join(library, '.bots'), join(library, '.bots-local')].map(realOf);
  // With net, all addresses are opened and localhost is then taken back, and the socket of
  // mDNSResponder is what name lookups need. Without net, binding a port is refused as well.
  const network = net
    ? [
        '(allow network-outbound (remote ip "*:*"))',
        '(deny network-outbound (remote ip "localhost:*"))',
        '(allow network-outbound (remote unix-socket (path-literal "/private/var/run/mDNSResponder")))',
      ]
    : ['(deny network-bind (local ip "*:*"))'];
  // The data folder is denied after the readable folders and before appRead and the roots. A read
  // folder inside it therefore stays closed unless appRead names it too, while a root inside it
  // can be read.
  return [
    '(version 1)',
    '(allow default)',
    `(deny ${READ})`,
    `(allow ${READ} (literal "/") ${list('subpath', SYSTEM)} (literal "/private/var/db/xcode_select_link") ${list('subpath', roots)})`,
    ...(readable.length > 0 ? [`(allow ${READ} ${list('subpath', readable)})`] : []),
    `(deny ${READ} (subpath "/opt/homebrew/var") (subpath "/usr/local/var"))`,
    `(deny ${READ} ${list('subpath', [data])})`,
    ...(appRead.length > 0 ? [`(allow ${READ} ${list('subpath', appRead.map(realOf))})`] : []),
    `(allow ${READ} ${list('subpath', roots)})`,
    '(deny file-write*)',
    `(allow file-write* ${list('subpath', roots)} (literal "/dev/null") (literal "/dev/zero") (literal "/dev/dtracehelper") (literal "/dev/ptmx") (regex #"^/dev/tty") (regex #"^/dev/fd/"))`,
    `(deny file-write* ${list('subpath', protectedFolders)})`,
    '(allow file-read-data file-write* (regex #"^/private/var/folders/[^/]+/[^/]+/T/tmp\\.[A-Za-z0-9]+$"))',
    '(deny network-outbound)',
    ...roots.map((root) => `(allow network-outbound (remote unix-socket (subpath ${quoted(root)})))`),
    ...network,
    ...(localPort === undefined ? [] : [`(allow network-outbound (remote ip "localhost:${localPort}"))`]),
    `(deny process-exec ${list('literal', REFUSED_PROGRAMS)})`,
    '(deny mach-lookup)',
    `(allow mach-lookup ${list('global-name', SERVICES)})`,
    '(deny user-preference-read user-preference-write)',
    '(deny signal)',
    '(allow signal (target same-sandbox))',
    '(deny process-info*)',
    '(allow process-info* (target same-sandbox))',
    `(allow process-exec ${list('subpath', roots)})`,
  ].join('\n');
}
