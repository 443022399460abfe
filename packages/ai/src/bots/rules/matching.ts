/*
 * Judges a tool call against one owner rule, and turns a call that the owner approves into a new
 * rule. An "ask" rule is read loosely and a permission strictly; the same table of checks serves
 * both through its `strict` flag. A rule without a structured match falls back to its words, which
 * can only tighten. A permission first has to pass a row of vetoes, and only then are its filled
 * fields compared with the call. The way from action to rule shares several of these vetoes and
 * ends in the strict compiler, so what can't be stored as a permission isn't offered.
 */
import type { BotRule, BotRun, RuleMatch } from '@lumivane/core/bots';
import type { PermAction } from '../../guard/index.ts';
import { effectCovers, NEVER_ALLOWED } from './effects.ts';
import { compileRuleMatch, isNarrow } from './match.ts';
import {
  hostsMatch,
  hostsOf,
  isUngrantable,
  pathsInCommand,
  pathsMatch,
  prefixesMatch,
  type Roots,
  relativePath,
  runsOwnFiles,
} from './targets.ts';
import { ruleWordsMatch } from './words.ts';

/**
 * Asked both when a permission is offered and when one is applied, so a stored rule can't reach
 * further than the offer would. An opaque target counts too, since nobody can tell what it would
 * do.
 */
const neverAllowed = ({ risk, effect, tool, target }: PermAction) =>
  risk === 'floor' || NEVER_ALLOWED.has(effect) || tool === 'desktop_pointer' || target?.opaque === true;

/** Whether a permission says exactly enough for an action that can do harm. */
function isNarrowFor(match: RuleMatch, { target, effect }: PermAction): boolean {
  if (target?.command) return Boolean(match.commandPrefixes?.length);
  // A server alone is too wide here: `{ server: 'mail' }` covers a message as an "ask" rule, but
  // not as a permission.
  if (target?.mcp) return Boolean(match.mcp?.some(({ tool }) => tool));
  if (!match.effects?.includes(effect)) return false;
  // A set or folder says where, not how, so a deletion must also name its tool. `grantFor` adds
  // the tool for this reason.
  if (effect === 'delete' && !match.tools?.length) return false;
  return Boolean(match.hosts?.length || match.paths?.length || match.sets?.length || match.tools?.length);
}

type Check = (match: Required<RuleMatch>, strict: boolean) => boolean;

const checks = (action: PermAction, run: Pick<BotRun, 'origin'>, roots: Roots): Record<keyof RuleMatch, Check> => {
  const { tool, effect, target = {} } = action;
  const { command, path, opaque = false, mcp: called } = target;
  return {
    triggers: ({ triggers }) => triggers.includes(run.origin),
    // A permission needs the very effect. An "ask" rule may also hold through `effectCovers`, as
    // one for `browser_interact` does for `browser_commit`.
    effects: ({ effects }, strict) =>
      effects.some((listed) => listed === effect || (!strict && effectCovers(listed, effect))),
    tools: ({ tools }) => tools.includes(tool),
    // An opaque command might hide the listed one, so it satisfies any "ask" prefix.
    commandPrefixes: ({ commandPrefixes: prefixes }, strict) =>
      Boolean(command) && ((!strict && opaque) || prefixesMatch(prefixes, command!, strict, roots.windows)),
    hosts: ({ hosts }, strict) => hostsMatch(hosts, action, strict),
    // Paths found inside a command are guesses from its words. They are enough for a question,
    // never for a permission, which needs the target's own path.
    paths: ({ paths }, strict) =>
      (path !== undefined && pathsMatch(paths, path, roots, strict)) ||
      (!strict &&
        command !== undefined &&
        (opaque || pathsInCommand(command, roots.windows).some((one) => pathsMatch(paths, one, roots, false)))),
    sets: ({ sets }) => target.set !== undefined && sets.includes(target.set),
    mcp: ({ mcp }) =>
      mcp.some(({ server, tool: name }) => server === called?.server && (name === undefined || name === called.tool)),
  };
};

/** Whether a rule covers a call. Where a call can't be known for sure, "ask" rules hold and permissions don't. */
export function ownerRuleMatches(
  rule: BotRule,
  action: PermAction,
  run: Pick<BotRun, 'botId' | 'origin'>,
  { exactPrefix = false, roots }: { exactPrefix?: boolean; roots: Roots },
): boolean {
  const { match, list } = rule;
  // No `bots` list means every bot. Internal actions are beyond both kinds of rule.
  if ((rule.bots && !rule.bots.includes(run.botId)) || action.effect === 'internal') return false;
  const strict = list === 'allow';
  if (!match) return !strict && !exactPrefix && ruleWordsMatch(rule.text, action, roots.windows);
  if (exactPrefix && !match.commandPrefixes?.length) return false;
  const { command } = action.target ?? {};
  const harmful = Boolean(command) || action.risk === 'high' || action.effect === 'delete' || !action.reversible;
  // These vetoes concern permissions only; an "ask" rule goes straight to the checks below.
  if (
    strict &&
    (neverAllowed(action) ||
      !isNarrow(match) ||
      (command !== undefined && isUngrantable(command, roots)) ||
      // What the owner has written in the settings says it on purpose.
      (command !== undefined && rule.source === 'card' && runsOwnFiles(command, roots)) ||
      (harmful && !isNarrowFor(match, action)))
  )
    return false;
  const holds = checks(action, run, roots);
  // Fields are joined by "and", so each added field narrows the rule. An empty field is no
  // condition: an "ask" rule with an empty match therefore covers each call that gets this far.
  return (Object.keys(match) as (keyof RuleMatch)[]).every(
    (key) => !match[key]?.length || holds[key](match as Required<RuleMatch>, strict),
  );
}

/** The narrowest permission that covers the action, or null when none may. */
export function grantFor(action: PermAction, origin: string, roots: Roots): RuleMatch | null {
  const { tool, effect, target = {} } = action;
  // A rule can't name a program, and would let the bot into all of them.
  if (neverAllowed(action) || target.app) return null;
  const { command, mcp, path, set } = target;
  const hosts = hostsOf(action);
  const match: RuleMatch = { effects: [effect] };
  if (command) {
    if (isUngrantable(command, roots) || runsOwnFiles(command, roots)) return null;
    // Trimmed, because the strict prefix check compares with the trimmed command, character for
    // character.
    match.commandPrefixes = [command.trim()];
  } else if (mcp) match.mcp = [{ server: mcp.server, tool: mcp.tool }];
  else if (path && hosts.length === 0 && !set) {
    const rest = relativePath(path, roots);
    if (rest === null) return null;
    // The work folder itself gives an empty rest, which the compiler would reject as a value. "."
    // survives it and matches the folder, but nothing below.
    match.paths = [rest || '.'];
  }
  if (hosts.length > 0) match.hosts = hosts;
  if (set) match.sets = [set];
  const unnamed = hosts.length === 0 && !set && !match.paths;
  // Without a host, set or path the tool is the only thing left that narrows the rule.
  if (!command && !mcp && (unnamed || effect === 'delete')) match.tools = [tool];
  match.triggers = [origin];
  // One value that can't be stored, such as a private host or an unknown origin, voids the whole
  // offer instead of leaving a wider one.
  return compileRuleMatch(match, 'allow')?.match ?? null;
}
