import type { PermRules } from '@lumivane/core/channels';
import { deedIn, effectOf } from './actions/mcp.ts';
import { hostOfUrl } from './addresses.ts';
import { asText, type PermCall } from './levels.ts';
import { below, driveOf, foldPath, isDrivePath } from './paths.ts';
import { createPlaces, type Place, type Places } from './places.ts';
import { invocationsOf } from './shell/facts.ts';
import { scanShell, splitShell, wordsOf } from './shell/scan.ts';
import { actsOnApplication, FILE_READS, FILE_WRITES, pathsOf } from './tool-kinds.ts';
import { pathPatternMatches, wildcardMatches } from './wildcard.ts';

/** A longer command line gets no rule for one of its parts. */
const MAX_PARTS = 8;

/** Outside agents' names of our tools. */
const OUTSIDE_NAMES = new Map([
  ['Bash', ['bash']],
  ['Read', [...FILE_READS]],
  ...['Edit', 'Write', 'MultiEdit', 'NotebookEdit'].map((name): [string, string[]] => [name, [...FILE_WRITES]]),
  ['Glob', ['glob']],
  ['Grep', ['grep']],
  ['LS', ['list_dir']],
  ['WebFetch', ['web_fetch']],
  ['WebSearch', ['web_search']],
  ['Task', ['task']],
  ['Agent', ['task']],
  ['Skill', ['skill']],
]);

/** The pattern of a rule for this tool, `*` for every call; null when the rule is malformed or about another tool. */
export function specFor(rule: string, tool: string): string | null {
  const [, name, spec] = /^([^()\s]+)(?:\((.*)\))?$/s.exec(rule.trim()) ?? [];
  if (!name) return null;
  const wholeServer = name.startsWith('mcp__') && name.split('__').length === 2 && tool.startsWith(`${name}__`);
  const named = OUTSIDE_NAMES.get(name)?.includes(tool) || wholeServer || wildcardMatches(name, tool);
  return named ? spec?.trim() || '*' : null;
}

export const commandMatches = (spec: string, command: string): boolean =>
  wildcardMatches(spec.replace(/:\*$/, ' *'), command) ||
  (spec.endsWith(' *') && wildcardMatches(spec.slice(0, -2), command));

/** Names by which PowerShell starts the same. */
const SAME_COMMANDS = `get-content gc cat type, get-childitem gci ls dir, remove-item ri rm del erase rd rmdir,
  copy-item cpi cp copy, move-item mi mv move, rename-item rni ren, new-item ni, set-content sc, add-content ac,
  set-location sl cd chdir, invoke-webrequest iwr curl wget, invoke-restmethod irm, invoke-expression iex,
  invoke-command icm, invoke-item ii, start-process saps start, stop-process spps kill, select-string sls`
  .split(/,\s+/)
  .map((names) => names.split(/\s+/));

/** The ways to spell what a command line runs, so that quotes, wrappers and paths do not get round a rule. */
export function spellingsOf(command: string, windows: boolean): string[] {
  return [
    command.trim(),
    ...invocationsOf(command, windows).invocations.flatMap(({ command: { text }, readings }) => [
      text,
      ...readings.map((words) => (words[0] === 'git' ? withoutGitOptions(words) : words).join(' ')),
    ]),
  ];
}

function withoutGitOptions(words: string[]): string[] {
  let at = 1;
  while (words[at]?.startsWith('-')) at += /^(-[cC]|--git-dir|--work-tree|--namespace)$/.test(words[at]) ? 2 : 1;
  return ['git', ...words.slice(at)];
}

const CMDLET = /^[a-z]+-[a-z]/;

/** Whether a rule that restricts holds for a command. On Windows cmdlets have several names, and ignore case. */
export function commandRestricted(written: string, command: string, windows: boolean): boolean {
  // Who forbids `git push:*` means the bare command too.
  const spec = written.replace(/:\*$/, ' *');
  if (commandMatches(spec, command)) return true;
  if (!windows) return false;
  const pattern = spec.replaceAll('\\', '/');
  const [program = ''] = command.split(' ', 1);
  const [name, rest] = [program.toLowerCase().replace(/[–—―]/g, '-'), command.slice(program.length)];
  const same = SAME_COMMANDS.find((names) => names.includes(name)) ?? (CMDLET.test(name) ? [name] : undefined);
  return same
    ? same.some((each) => commandMatches(pattern.toLowerCase(), each + rest.toLowerCase()))
    : commandMatches(
        pattern.replace(/^[^\s:]+/, (first) => first.toLowerCase()),
        name + rest,
      );
}

/**
 * A pattern covers what lies below the place that it names. A relative one starts at the project root, and a bare name
 * such as `.env` is found at any depth. A `restrictive` rule also ignores case and the form of accents, and finds a bare name outside the project.
 */
export function pathMatcher(spec: string, places: Places, restrictive: boolean): (path: string) => boolean {
  const fold = (text: string) => (restrictive || places.windows ? foldPath(text) : text);
  const names = (text: string) => fold(text).split('/').filter(Boolean);
  const pattern = places.fromHome(spec.replaceAll('\\', '/'));
  if (pattern === null) return () => false;
  if (pattern !== '.' && pattern !== '..' && !pattern.replace(/\/$/, '').includes('/')) {
    const anywhere = ['**', ...names(pattern)];
    return (path) => {
      const inside = [places.realRoot, places.root]
        .map((root) => root && below(root, path))
        .find((rest) => rest !== null);
      const searched = inside ?? (restrictive ? path : null);
      return searched !== null && pathPatternMatches(anywhere, names(searched));
    };
  }
  const whole = names(pattern);
  if (restrictive && pattern.startsWith('**/')) return (path) => pathPatternMatches(whole, names(path));
  // A link in the pattern's folders is followed to tighten a rule, never to widen one beyond the project's own place.
  const anchors = [...places.locate(pattern), ...places.locate(pattern, places.realRoot)];
  const forms = anchors
    .flatMap((anchor) => (anchor ? [anchor.written, ...(restrictive ? [anchor.real] : [])] : []))
    .map(names);
  return (path) => forms.some((form) => pathPatternMatches(form, names(path)));
}

/** A restrictive rule holds when any spelling of any place matches, a permission only when every real place does. */
export function placesMatch(spec: string, found: (Place | null)[], places: Places, restrictive: boolean): boolean {
  const matches = pathMatcher(spec, places, restrictive);
  return restrictive
    ? found.some((place) => place !== null && (matches(place.real) || matches(place.written)))
    : found.every((place) => place !== null && matches(place.real));
}

/** Where the paths of a call lead, with a leading `~` as the home folder. */
export const placesOf = (call: PermCall, places: Places): (Place | null)[] =>
  pathsOf(call).flatMap((path) => {
    const expanded = path === null ? null : places.fromHome(path);
    return expanded === null ? [null] : places.locate(expanded);
  });

/** For every tool but `bash`, whose rules are tried command by command. */
export function inputMatches(spec: string, call: PermCall, places: Places, restrictive: boolean): boolean {
  const { tool, input } = call;
  if (spec === '*') return true;
  if (tool === 'web_fetch' && spec.startsWith('domain:')) {
    const host = hostOfUrl(asText(input.url));
    return host !== null && wildcardMatches(spec.slice('domain:'.length).trim().toLowerCase(), host);
  }
  if (actsOnApplication(tool)) return wildcardMatches(spec.toLowerCase(), asText(input.app).toLowerCase());
  if (FILE_READS.has(tool) || typeof input.path === 'string' || typeof input.file_path === 'string')
    return placesMatch(spec, placesOf(call, places), places, restrictive);
  return wildcardMatches(spec, JSON.stringify(input));
}

/** Whether one rule matches one call, with `command` as the text that a `Bash` rule is tried on. */
export function externalRuleMatches(
  rule: string,
  call: PermCall,
  command: string | null,
  root?: string,
  home?: string,
): boolean {
  const spec = specFor(rule, call.tool);
  if (spec === null || spec === '*') return spec === '*';
  if (call.tool === 'bash') return command !== null && commandMatches(spec, command);
  return inputMatches(spec, call, createPlaces({ root, home, windows: isDrivePath(root ?? '') }), true);
}

/** Whether a tool pays, sends or deletes by its name. Each such call needs a look at what it names. */
function isFinal(name: string): boolean {
  const tool = name.replace(/^(mcp__.*?__|app_|tessik_)/, '');
  const effect = effectOf({ server: '', tool });
  return effect === 'payment' || effect === 'outbound_message' || /delet|remov|eras|trash|purge|wipe/i.test(tool);
}

/** The rule that "always allow" saves for a call; none where a rule would cover more than the user has seen. */
export function ruleForCall({ tool, input, alias = tool }: PermCall): string | undefined {
  if (tool === 'bash') {
    const command = asText(input.command).trim();
    return splitShell(command).length === 1 && !/[*\n]/.test(command) ? `Bash(${command})` : undefined;
  }
  if (tool === 'web_fetch') {
    const host = hostOfUrl(asText(input.url));
    return host === null || host.includes('*') ? undefined : `WebFetch(domain:${host})`;
  }
  const isNamed = /^(mcp__|app_|tessik_)[^*()\s]+$/.test(alias) && !isFinal(alias);
  return isNamed && !(alias.startsWith('mcp__') && deedIn(input)) ? alias : undefined;
}

/** The rules for each part of a compound command, of which one may be all that asks. */
export function rulesForParts({ tool, input }: PermCall): string[] {
  const { commands } = scanShell(tool === 'bash' ? asText(input.command) : '');
  const texts = commands.slice(0, MAX_PARTS).map((command) => wordsOf(command).map(({ raw }) => raw));
  return texts.flatMap((words) => ruleForCall({ tool, input: { command: words.join(' ') } }) ?? []);
}

const IN_PROJECT = /^(Bash\(.*\)) @ (.+)$/s;

/** What a card saves: elsewhere the words of a command run something else. */
export const ruleInProject = (rule: string, root?: string): string =>
  root && rule.startsWith('Bash(') ? `${rule} @ ${root}` : rule;

/** Whether two spellings name one folder. */
const isSameFolder = (one: string, other = ''): boolean => {
  const [first, second] = [one, other].map((folder) =>
    folder
      .trim()
      .replaceAll('\\', '/')
      .replace(/(?<=.)\/+$/, ''),
  );
  return first === second || (driveOf(first!) !== '' && foldPath(first!) === foldPath(second!));
};

/** The rules that hold in a project. */
export function rulesOf(rules: PermRules, root?: string): PermRules {
  const here = (list: string[], restrictive: boolean) =>
    list.flatMap((rule) => {
      const [, own, folder = ''] = IN_PROJECT.exec(rule) ?? [];
      if (own === undefined) return rule;
      if (isSameFolder(folder, root)) return own;
      // What looks like the folder may be the end of a command.
      return restrictive && rule.endsWith(')') ? rule : [];
    });
  return { deny: here(rules.deny, true), ask: here(rules.ask, true), allow: here(rules.allow, false) };
}
