/*
 * Turns a tool call into a `PermAction` that rules and people can judge, without running anything.
 * `classifyAction` rejects input that is not a plain record, then `classify` picks the judge that
 * the tool's binding names, and `actionOf` adds defaults and the key. Files and download
 * destinations share `classifyPath`, while commands have their own checks for writes, hosts and
 * lasting changes. Nothing is stored between calls: what the run has seen and trusts comes in
 * through the context.
 */
import { hostOfUrl, isPrivateHost } from '../addresses.ts';
import { asText } from '../levels.ts';
import { contains, floorEffect, isHarmlessTarget, isProtectedPath, normalizeAbsPath } from '../paths.ts';
import { invocationsOf, parseShellForGuard } from '../shell/facts.ts';
import { hostsInCommand } from '../shell/hosts.ts';
import { pathsOf } from '../tool-kinds.ts';
import {
  actionOf,
  type Classification,
  type ClassifyContext,
  hostFields,
  type Input,
  IRREVERSIBLE_SENDING,
  type PermAction,
  type PermEffect,
} from './action.ts';
import { classifyMcp, type McpBinding } from './mcp.ts';

/** How a tool table binds a tool to its classifier. */
export type ToolBinding =
  | { family: 'command' }
  | { family: 'file'; write: boolean }
  | { family: 'address'; effect: PermEffect }
  | { family: 'app'; kind: 'read' | 'write' | 'delete' }
  | ({ family: 'mcp' } & McpBinding);

/**
 * Rated as the gravest kind, so that a call nobody can read is not mistaken for a harmless one.
 */
const INVALID: Classification = {
  effect: 'exec_unsandboxed',
  risk: 'floor',
  family: 'invalid',
  ...IRREVERSIBLE_SENDING,
};

/** Commands that set up something to run later, or change who may do what. */
const FLOOR_COMMANDS = [
  [
    'persistence',
    /^(crontab|launchctl|schtasks|at|systemctl .*\benable\b.*|reg add .*[\\/]run(once)?\b.*|[ns]e[wt]-itemproperty .*[\\/]run(once)?\b.*|register-scheduledtask)( |$)/i,
  ],
  [
    'security_setting',
    /^(sudo|doas|passwd|visudo|security|spctl|csrutil|tccutil|ufw|iptables|netsh|set-mppreference)( |$)/i,
  ],
] as const;

/** The name of the root in which a path lies. */
function rootOf(path: string | null, { roots }: ClassifyContext): 'own' | 'shared' | undefined {
  // `own` is tried first, so it wins where both roots contain the path. A root that cannot be made
  // absolute contains nothing.
  return (['own', 'shared'] as const).find((name) => {
    const root = normalizeAbsPath(roots[name] ?? '', '', roots.windows);
    return path !== null && root !== null && contains(root, path);
  });
}

/** What a command would set up or change for good, whatever else it does. */
export function floorOfCommand(command: string, writes: string[], windows: boolean): PermEffect | null {
  // One invocation can have several readings, and a single matching one is enough.
  const readings = invocationsOf(command, windows).invocations.flatMap((invocation) => invocation.readings);
  // Each reading is tested as words joined by spaces, cut at 500 characters to bound the work of
  // the patterns. Persistence is tried before security settings.
  const byName = FLOOR_COMMANDS.find(([, name]) => readings.some((words) => name.test(words.join(' ').slice(0, 500))));
  // Any word after the command's name may be a path, so arguments are checked along with the
  // redirected writes.
  const paths = [...writes, ...readings.flatMap((words) => words.slice(1))];
  return byName?.[0] ?? paths.map(floorEffect).find(Boolean) ?? null;
}

function classifyCommand(input: Input, context: ClassifyContext): Classification {
  const command = asText(input.command);
  if (!command.trim()) return INVALID;
  // Only a literal `true` switches the sandbox off, and a computer that cannot confine writes has
  // none to begin with.
  const sandboxed = context.caps.confineWrites && input.disable_sandbox !== true;
  // Where the network cannot be blocked, a command counts as networked even if it did not ask for
  // it.
  const offline = sandboxed && input.network !== true && context.caps.blockNetwork;
  const { own, windows } = context.roots;
  const facts = parseShellForGuard(command, windows);
  const hosts = hostsInCommand(command, windows);
  const isPrivate = hosts.some(isPrivateHost);
  // A target escapes when a variable or backtick hides it, when it is relative after the command
  // has changed folder, or when it lies outside the roots. In `cd /; ls > a` the `a` has no known
  // folder, so the command becomes opaque and gets no grant key.
  const escapes = (target: string) =>
    !isHarmlessTarget(target) &&
    (/[$`]/.test(target) ||
      (facts.moves && normalizeAbsPath(target, '', windows) === null) ||
      !rootOf(normalizeAbsPath(target, own, windows), context));
  const opaque = facts.opaque || facts.writes.some(escapes) || (!offline && isPrivate);
  // Sorting and removing duplicates gives `git+grep` for either order, so earlier answers are
  // found again.
  const family = [...new Set(facts.words)].sort().join('+');
  const common = {
    family,
    target: { command, segments: facts.segments, ...hostFields(hosts), ...(opaque && { opaque }) },
  };
  // Lasting changes are not looked for here or in the networked sandbox; that check is left to
  // commands that run unconfined.
  if (offline) return { ...common, effect: 'exec_sandboxed', risk: 'low', reversible: false };
  // A grant for a command that cannot be known would cover every later one.
  const grant = opaque || !facts.literal ? {} : { grantKey: ['exec_net', family, ...hosts.toSorted()].join(':') };
  if (sandboxed) return { ...common, ...IRREVERSIBLE_SENDING, ...grant, effect: 'exec_net', risk: 'medium' };
  const floor = floorOfCommand(command, facts.writes, windows);
  return { ...common, ...IRREVERSIBLE_SENDING, effect: floor ?? 'exec_unsandboxed', risk: floor ? 'floor' : 'high' };
}

function classifyPath(
  written: string | null,
  shown: string,
  effect: PermEffect,
  context: ClassifyContext,
): Classification {
  // Relative paths count from the bot's own folder: with `/bot`, `../bot2/a` becomes `/bot2/a` and
  // falls outside.
  const absolute = written === null ? null : normalizeAbsPath(written, context.roots.own, context.roots.windows);
  const path = absolute ?? shown;
  const reversible = effect === 'read_local';
  // What git, editors and package managers read there starts programs.
  const floor = floorEffect(path) ?? (!reversible && isProtectedPath(path) ? 'persistence' : null);
  // Reading is stopped here only for files that bear on security, while writing is stopped for
  // startup files too.
  if (floor && (!reversible || floor === 'security_setting'))
    return { effect: floor, risk: 'floor', family: 'path', target: { path }, reversible };
  const root = rootOf(absolute, context);
  if (root) return { effect, risk: 'low', family: root, target: { path } };
  // A null path also ends here, since it lies in no root.
  return { effect, risk: 'floor', family: 'outside', target: { path, outside: true }, reversible };
}

function classifyFile(tool: string, input: Input, write: boolean, context: ClassifyContext): Classification {
  const path = pathsOf({ tool, input }).at(-1) ?? null;
  // `glob` may come without a path. Its pattern is then shown and judged instead, and the call
  // counts as outside.
  if (path === null && tool !== 'glob') return INVALID;
  return classifyPath(path, path ?? asText(input.pattern), write ? 'write_workspace' : 'read_local', context);
}

function classifyAddress(input: Input, effect: PermEffect, context: ClassifyContext): Classification {
  const url = asText(input.url);
  const host = hostOfUrl(url);
  // An address whose host cannot be read is treated like a private one, because nobody can tell
  // where it leads.
  if (host === null) return { effect: 'network_private', risk: 'floor', family: '', target: { url } };
  if (isPrivateHost(host)) return { effect: 'network_private', risk: 'floor', family: host, target: { url, host } };
  const composed = context.isComposed?.(url) ?? false;
  const isNew = composed || !context.okHosts.has(host);
  const risk =
    context.tainted && isNew ? ({ risk: 'medium', grantKey: `site:${host}` } as const) : ({ risk: 'low' } as const);
  const place = { url, host, ...(composed && { composed: true as const }) };
  const visit = { effect, ...risk, family: host, target: place, taintSensitive: isNew, leavesComputer: true };
  // The first of the three fields with any text decides; without one, only the visit is judged.
  const destination = effect === 'download' && [input.dest, input.path, input.name].map(asText).find(Boolean);
  if (!destination) return visit;
  const saving = classifyPath(destination, destination, effect, context);
  const target = { ...place, ...saving.target };
  // A destination on the floor overrides the visit, including its effect. Otherwise the visit's
  // risk stands and the target merely gains the path.
  return saving.risk === 'floor' ? { ...saving, target, leavesComputer: true } : { ...visit, target };
}

function classifyApp(tool: string, input: Input, kind: string, context: ClassifyContext): Classification {
  // `set` takes precedence. From `map` only the part before the slash counts, so `Sky/m` names the
  // set `Sky`.
  const named = asText(input.set).trim() || asText(input.map).split('/')[0];
  const found = named ? context.resolveSet?.(named) : null;
  // The id keeps grants stable when a set is renamed; a name that cannot be resolved stands for
  // itself.
  const set = found?.id ?? named;
  const common = { family: set, ...(set && { target: { set, ...(found && { setName: found.name }) } }) };
  if (kind === 'read') return { ...common, effect: 'read_local', risk: 'low' };
  if (kind === 'write') return { ...common, effect: 'write_app', risk: context.unattended ? 'medium' : 'low' };
  // Deleting nodes can be granted per set while somebody watches. Unattended runs and other
  // deletions get high and no grant.
  return tool === 'app_delete_nodes' && !context.unattended
    ? { ...common, effect: 'delete', risk: 'medium', grantKey: `${tool}:${set}` }
    : { ...common, effect: 'delete', risk: 'high' };
}

function classify(tool: string, input: Input, context: ClassifyContext, binding: ToolBinding): Classification {
  // There is no default branch, so under strict checks a new family without a case fails to
  // compile.
  switch (binding.family) {
    case 'command':
      return classifyCommand(input, context);
    case 'file':
      return classifyFile(tool, input, binding.write, context);
    case 'address':
      return classifyAddress(input, binding.effect, context);
    case 'app':
      return classifyApp(tool, input, binding.kind, context);
    case 'mcp':
      return classifyMcp(input, binding, context);
  }
}

/** Paths are judged by their text. A malformed call gives a record of the family `invalid`, which is to be refused. */
export function classifyAction(
  tool: string,
  input: unknown,
  context: ClassifyContext,
  binding: ToolBinding,
): PermAction {
  // Arrays are objects too, so they are ruled out explicitly. The key is still made from the input
  // as given.
  const isRecord = typeof input === 'object' && input !== null && !Array.isArray(input);
  return actionOf(tool, input, isRecord ? classify(tool, input as Input, context, binding) : INVALID);
}
