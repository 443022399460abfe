import {
  type BotRoots,
  below,
  commandRestricted,
  normalizeAbsPath,
  type PermAction,
  parseShellForGuard,
  pathPatternMatches,
  runsFilesIn,
  spellingsOf,
  unquoteWord,
} from '../../guard/index.ts';

export type Roots = BotRoots;

export const hostsOf = ({ target }: PermAction): string[] => target?.hosts ?? (target?.host ? [target.host] : []);

const isUnder = (domain: string, host: string) => host === domain || host.endsWith(`.${domain}`);

/** An "ask" rule holds when one host is listed, a permission only when each of them is exactly. */
export function hostsMatch(listed: readonly string[], action: PermAction, strict: boolean): boolean {
  const hosts = hostsOf(action);
  if (strict) return hosts.length > 0 && hosts.every((host) => listed.includes(host));
  return hosts.some((host) => listed.some((domain) => isUnder(domain, host)));
}

/** Below either folder: empty for the folder itself, null outside both. */
export function relativePath(path: string, { own, shared, windows }: Roots): string | null {
  const absolute = normalizeAbsPath(path, own, windows);
  if (absolute === null) return null;
  for (const root of [own, shared]) {
    const folder = root && normalizeAbsPath(root, '', windows);
    const rest = folder ? below(folder, absolute) : null;
    if (rest !== null) return rest;
  }
  return null;
}

const names = (path: string) => path.split('/').filter((name) => name && name !== '.');

/** Stands after the last name, so that a pattern must reach the end and doesn't take in what lies below. */
const END = '\0';

/** A permission holds for exactly the paths that it names, in the bot's folders; an "ask" rule also for what lies below. */
export function pathsMatch(patterns: readonly string[], path: string, roots: Roots, strict: boolean): boolean {
  const rest = relativePath(path, roots);
  if (strict)
    return (
      rest !== null && patterns.some((pattern) => pathPatternMatches([...names(pattern), END], [...names(rest), END]))
    );
  const anywhere = names(path.replaceAll('\\', '/').toLowerCase());
  return patterns.some((pattern) => {
    const wanted = names(pattern.toLowerCase());
    if (wanted.length === 0) return rest !== null;
    return (
      pathPatternMatches(wanted, names(rest?.toLowerCase() ?? '')) || pathPatternMatches(['**', ...wanted], anywhere)
    );
  });
}

const slashed = (text: string) => text.replaceAll('\\', '/');

/** The words of a command that may be paths. */
export const pathsInCommand = (command: string, windows: boolean): string[] => {
  const { segments, writes } = parseShellForGuard(command, windows);
  return [...writes, ...segments.flatMap((segment) => segment.split(/[\s=]+/).slice(1)).map(unquoteWord)].filter(
    Boolean,
  );
};

const plain = (text: string) => text.replace(/\s+/g, ' ').trim();

/** An "ask" rule holds when one simple command begins so, a permission only for the very commands that it names. */
export function prefixesMatch(
  prefixes: readonly string[],
  command: string,
  strict: boolean,
  windows: boolean,
): boolean {
  if (!strict)
    return spellingsOf(command, windows).some((text) =>
      prefixes.some((prefix) => commandRestricted(`${prefix} *`, plain(text), windows)),
    );
  const { segments } = parseShellForGuard(command, windows);
  const listed = (text: string) => prefixes.some((prefix) => text === prefix || (windows && text === slashed(prefix)));
  return listed(command.trim()) || (segments.length > 0 && segments.every(listed));
}

/** Whether a command runs what the bot can change at any time without a question. */
export const runsOwnFiles = (command: string, roots: Roots): boolean =>
  runsFilesIn(command, roots.windows, (path) => relativePath(path, roots) !== null);

/** A permission can't tell what else such a command would do another time. */
export function isUngrantable(command: string, roots: Roots): boolean {
  const { literal, opaque, moves, words, writes } = parseShellForGuard(command, roots.windows);
  return (
    !literal ||
    opaque ||
    moves ||
    words.length === 0 ||
    words.includes('?') ||
    writes.some((path) => relativePath(unquoteWord(path), roots) === null)
  );
}
