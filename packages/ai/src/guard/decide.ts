import type { PermMode, PermRules } from '@lumivane/core/channels';
import { deedIn } from './actions/mcp.ts';
import { hostOfUrl, isPrivateHost } from './addresses.ts';
import { type Concern, createJudge, type Found, type Judge, type Surroundings } from './judge.ts';
import { asText, type PermCall } from './levels.ts';
import { below, contains } from './paths.ts';
import type { Place, Places } from './places.ts';
import {
  commandMatches,
  commandRestricted,
  inputMatches,
  pathMatcher,
  placesMatch,
  placesOf,
  specFor,
  spellingsOf,
} from './rules.ts';
import { isSecretPath } from './secret-files.ts';
import { dangerousRemoval } from './shell/removal.ts';
import { type Step, stepsOf } from './steps.ts';
import { FILE_READS, FILE_WRITES, hasOwnCard, isFreeCall, musicToolClass } from './tool-kinds.ts';

export interface PermQuestion extends Surroundings {
  mode: PermMode;
  rules: PermRules;
  call: PermCall;
}

export type Verdict =
  | { action: 'allow' }
  | { action: 'deny'; reason: 'plan' }
  /** `place`: the rule is about this file, and the command takes it in with its folder. */
  | { action: 'deny' | 'ask'; reason: 'rule'; rule: string; place?: Place }
  /** `review`: the review model may answer in the user's place. */
  | { action: 'ask'; reason: Concern | 'level' | 'review'; place?: Place };

/** What a call would do, apart from the level. */
interface Assessment {
  /** `edit` changes only files that can be named, `other` may do anything, `fetch` reads from the network. */
  kind: 'read' | 'edit' | 'fetch' | 'other';
  concern?: { reason: Concern; place?: Place };
  /** The first of these rules that holds the call back. */
  restrictedBy(rules: string[]): string | undefined;
  /** The first of these rules that keeps back a file which the command reads, copies or packs with its folder. */
  ruleWithin(rules: string[]): { rule: string; place: Place } | undefined;
  /** May touch a file under a name on which no rule can be tried. */
  disguised: boolean;
  /** Whether the allow rules cover it; `edits` says that changes of the project's files need no rule. */
  permitted(rules: string[], edits: boolean): boolean;
}

const specsFor = (rules: string[], tool: string) => rules.flatMap((rule) => specFor(rule, tool) ?? []);

/** Rules about files also hold for the files that a command names, and for those that an argument may mean. */
function holdsFiles(spec: string | null, places: Places, named: Found, mentioned: Found = []): boolean {
  if (spec === null) return false;
  const fits = pathMatcher(spec, places, true);
  const matches = (place: Place | null) => place !== null && (fits(place.real) || fits(place.written));
  return named.some(matches) || mentioned.some((place) => place !== null && matches(place) && places.exists(place));
}

/** The patterns of the files that the user's rules keep from being read unasked. */
const withheldSpecs = ({ deny, ask }: PermRules) => specsFor([...deny, ...ask], 'read_file');

function showsWithheld(steps: Step[], rules: PermRules, places: Places): Assessment['concern'] {
  const specs = withheldSpecs(rules);
  if (specs.length === 0) return undefined;
  const matchers = specs.map((spec) => pathMatcher(spec, places, true));
  const hasWithheld = (files: string[] | null) =>
    files?.some((path) => matchers.some((matches) => matches(path))) ?? true;
  const each = (found: Place[]) => new Map(found.map((place) => [place.real, place])).values();
  const place =
    each(steps.flatMap(({ searched }) => searched)).find(({ real }) => hasWithheld(places.allBelow(real))) ??
    each(steps.flatMap(({ printed }) => printed)).find((folder) => hasWithheld(places.trackedFiles(folder))) ??
    ruleWithin(steps, [...rules.deny, ...rules.ask], places)?.place;
  return place && { reason: 'withheld', place };
}

/** Stored copies of files, and others' code. */
const NOT_BANNED = /^(?:\.git|node_modules)$/i;

function ruleWithin(steps: Step[], rules: string[], places: Places): { rule: string; place: Place } | undefined {
  const banned = rules.flatMap((rule) => {
    const spec = specFor(rule, 'read_file');
    if (spec === null) return [];
    // What is named whole is found however deep it lies.
    const named = spec.includes('*')
      ? []
      : places.locate(spec).filter((place) => place !== null && places.exists(place));
    return { rule, matches: pathMatcher(spec, places, true), named: named.map((place) => place!.real) };
  });
  if (banned.length === 0) return undefined;
  const isBanned = (path: string) => banned.some(({ matches }) => matches(path));
  for (const { searched, copied, printed, seeks } of steps) {
    const inFolder = (real: string) =>
      banned.flatMap(({ named }) => named).find((path) => contains(real, path) && seeks(below(real, path) ?? '')) ??
      places.findBelow(real, (path) => seeks(path) && isBanned(`${real}/${path}`), NOT_BANNED) ??
      [];
    const found =
      [...new Set([...searched, ...copied].map(({ real }) => real))].flatMap(inFolder)[0] ??
      printed.flatMap((folder) => places.trackedFiles(folder)?.find(isBanned) ?? [])[0];
    const rule = found && banned.find(({ matches }) => matches(found))?.rule;
    if (rule) return { rule, place: { written: found, real: found, relative: null } };
  }
  return undefined;
}

/** The real paths of what exists among the files that a command names, wherever its wildcards and links lead. */
export function filesNamedBy(command: string, surroundings: Surroundings): string[] {
  const { places } = createJudge(surroundings);
  return stepsOf(command, places)
    .steps.flatMap(({ named, inputs, outputs }) => [...named, ...inputs, ...outputs])
    .flatMap((place) => (place && places.exists(place) ? place.real : []));
}

/** The real paths of what a command names and may change, whether it is there yet or not. */
export function filesChangedBy(command: string, surroundings: Surroundings): string[] {
  const { places } = createJudge(surroundings);
  return stepsOf(command, places)
    .steps.flatMap(({ kind, named, outputs, hinted }) =>
      kind === 'read' ? outputs : [...named, ...outputs, ...hinted()],
    )
    .flatMap((place) => place?.real ?? []);
}

/** The first secret file that a step prints or searches. */
function showsSecret({ shown, inputs, searched, seeks }: Step, { places, ofSecrets }: Judge): Assessment['concern'] {
  const named = ofSecrets([...shown, ...inputs]);
  if (named) return named;
  for (const { real } of searched) {
    const found = places.findBelow(real, (name) => seeks(name) && isSecretPath(name));
    if (found) return { reason: 'secret', place: { written: found, real: found, relative: null } };
  }
  return undefined;
}

function assessCommand(call: PermCall, judge: Judge, { mode, rules: userRules }: PermQuestion): Assessment {
  const command = asText(call.input.command);
  const { places } = judge;
  const { steps, plain } = stepsOf(command, places);
  const named = (step: Step, kind: Step['kind']) => (step.kind === kind ? step.named : []);
  const reads = steps.flatMap((step) => [...step.inputs, ...named(step, 'read')]);
  const writes = steps.flatMap((step) => [...step.outputs, ...named(step, 'edit')]);
  const mentions = steps.flatMap((step) => named(step, 'other'));
  const known = plain && steps.every((step) => step.kind !== 'other');
  const { root = null, home = null, windows } = places;
  const removal = dangerousRemoval(command, root ?? undefined, home ?? undefined, windows);
  // Of a command that is unknown anyway, an unknown place says nothing new.
  const telling = (found: Found) => (known ? found : found.filter((place) => place !== null));
  const grave =
    judge.sensitive(writes, mentions) ??
    (removal ? { reason: 'removal' as const } : undefined) ??
    judge.ofSearching(steps.flatMap((step) => step.searched)) ??
    // Where nothing is asked, only what is found counts.
    (mode === 'bypass' ? undefined : showsWithheld(steps, userRules, places));

  const secrets = new Map(mode === 'bypass' ? [] : steps.map((step) => [step, showsSecret(step, judge)]));

  function permitted(rules: string[], edits: boolean): boolean {
    const specs = specsFor(rules, 'bash');
    if (specs.includes(command.trim()) && !command.includes('*')) return true;
    if (grave) return false;
    if (specs.includes('*')) return true;
    // A rule without a wildcard was saved for that command alone: in another folder or fed by a pipe it does something else.
    const byRule = (step: Step) =>
      specs.some(
        (spec) =>
          (spec.includes('*') ? step.strays.every((option) => spec.includes(option)) : step.standalone) &&
          (commandMatches(spec, step.text) || (windows && commandMatches(spec.replaceAll('\\', '/'), step.text))),
      );
    const covered = (step: Step) => {
      if (judge.ofReading(step.inputs) || judge.ofWriting(step.outputs) || (step.outputs.length > 0 && !edits))
        return false;
      if (step.kind === 'read' && !judge.ofReading(step.named) && !secrets.get(step)) return true;
      return (step.kind === 'edit' && edits && !judge.ofWriting(step.named)) || byRule(step);
    };
    return plain && specs.length > 0 && steps.every(covered);
  }

  function restrictedBy(rules: string[]): string | undefined {
    const spellings = rules.length > 0 ? spellingsOf(command, windows) : [];
    const aboutFiles = rules.some((rule) => specFor(rule, 'read_file'));
    const hinted = aboutFiles ? new Set(steps.flatMap((step) => step.hinted())) : [];
    return rules.find((rule) => {
      const spec = specFor(rule, 'bash');
      return (
        spec === '*' ||
        (spec !== null && spellings.some((text) => commandRestricted(spec, text, windows))) ||
        holdsFiles(specFor(rule, 'read_file'), places, [...reads, ...writes], [...mentions, ...hinted]) ||
        holdsFiles(specFor(rule, 'write_file'), places, writes)
      );
    });
  }

  return {
    kind: !known ? 'other' : writes.length > 0 ? 'edit' : 'read',
    concern:
      grave ??
      [...secrets.values()].find(Boolean) ??
      judge.ofWriting(telling(writes)) ??
      judge.ofReading(telling(reads)),
    disguised: steps.some((step) => step.disguised),
    restrictedBy,
    ruleWithin: (rules) => ruleWithin(steps, rules, places),
    permitted,
  };
}

function assessTool(call: PermCall, judge: Judge): Assessment {
  const { tool, input, alias = tool } = call;
  const matching = (rules: string[], restrictive: boolean) =>
    rules.find((rule) => {
      const spec = specFor(rule, tool) ?? specFor(rule, alias);
      return spec !== null && inputMatches(spec, call, judge.places, restrictive);
    });
  const files = (call.files ?? []).flatMap((path) => judge.places.locate(path));
  // Such a rule was saved for a call that did less.
  const isMore = (rule: string) => rule === alias && alias.startsWith('mcp__') && deedIn(input) !== undefined;
  const aboutFiles = (rules: string[], mayWrite: boolean) =>
    rules.find(
      (rule) =>
        holdsFiles(specFor(rule, 'read_file'), judge.places, files) ||
        (mayWrite && holdsFiles(specFor(rule, 'write_file'), judge.places, files)),
    );
  // A search leaves out by itself what rules withhold.
  const disguised =
    (tool === 'read_file' || FILE_WRITES.has(tool)) && placesOf(call, judge.places).some((place) => place === null);
  const assessed = (kind: Assessment['kind'], concern?: Assessment['concern']): Assessment => ({
    kind,
    concern,
    disguised,
    restrictedBy: (rules) => matching(rules, true) ?? aboutFiles(rules, kind === 'other'),
    ruleWithin: () => undefined,
    permitted: (rules) =>
      !isGrave(concern?.reason) &&
      !(concern && call.files) &&
      matching(
        rules.filter((rule) => !isMore(rule)),
        false,
      ) !== undefined,
  });
  const ofReading = tool === 'read_file' || tool === 'grep' ? judge.ofShowing : judge.ofReading;
  if (FILE_READS.has(tool)) return assessed('read', ofReading(placesOf(call, judge.places)));
  if (FILE_WRITES.has(tool)) return assessed('edit', judge.ofWriting(placesOf(call, judge.places)));
  if (tool === 'web_fetch')
    return assessed('fetch', isPrivateHost(hostOfUrl(asText(input.url)) ?? '') ? { reason: 'private' } : undefined);
  // Once imported, a file can be read unasked.
  if (tool === 'app_import_source') return assessed('other', judge.ofShowing(files));
  // Every step of a subagent passes the guard by itself; a working copy of its own makes a branch.
  if (isFreeCall(call) || (tool === 'task' && !input.isolation)) return assessed('read');
  return assessed(musicToolClass(tool, input) === 'edit' ? 'edit' : 'other');
}

/** No wildcard rule and no "allow the rest of the conversation" covers these. */
export const isGrave = (reason?: string): boolean =>
  reason === 'protected' || reason === 'guarded' || reason === 'withheld' || reason === 'removal';

/** Whether a call may run, must be asked about, or is refused. Deny rules, ask rules and the guarded area hold at every level. */
export function permDecide(question: PermQuestion): Verdict {
  const { mode, rules, call } = question;
  const judge = createJudge(question);
  const { kind, concern, disguised, restrictedBy, ruleWithin, permitted } =
    call.tool === 'bash' ? assessCommand(call, judge, question) : assessTool(call, judge);

  const denyRule = restrictedBy(rules.deny);
  if (denyRule !== undefined) return { action: 'deny', reason: 'rule', rule: denyRule };
  // At this level a workflow's workers only read; its script is still asked about.
  const changes = (kind === 'edit' || kind === 'other') && call.tool !== 'workflow';
  if (mode === 'plan' && changes) return { action: 'deny', reason: 'plan' };
  const askRule = restrictedBy(rules.ask);
  if (askRule !== undefined) return { action: 'ask', reason: 'rule', rule: askRule };
  if (concern?.reason === 'guarded') return { action: 'ask', ...concern };
  const aboutFiles = [...rules.deny, ...rules.ask].some(
    (rule) => specFor(rule, 'read_file') ?? specFor(rule, 'write_file'),
  );
  if (disguised && aboutFiles) return { action: 'ask', reason: 'outside' };
  if (mode === 'bypass') {
    const denied = ruleWithin(rules.deny);
    if (denied) return { action: 'deny', reason: 'rule', ...denied };
    const asked = ruleWithin(rules.ask);
    return asked ? { action: 'ask', reason: 'rule', ...asked } : { action: 'allow' };
  }

  const edits = mode === 'edits' || mode === 'auto';
  if (permitted(rules.allow, edits)) return { action: 'allow' };
  if (concern) return { action: 'ask', ...concern };
  // At this level a subagent's steps run unasked, so its task is what the review gets to see.
  if (mode === 'auto' && call.tool === 'task') return { action: 'ask', reason: 'review' };
  if (kind === 'read' || (kind === 'edit' && edits) || hasOwnCard(call)) return { action: 'allow' };
  return { action: 'ask', reason: mode === 'auto' ? 'review' : 'level' };
}

/**
 * Which files an admitted search of a folder must leave out: those that could not be read unasked for a reason that did
 * not hold for the search itself.
 */
export function withheldFrom(question: PermQuestion): (path: string) => boolean {
  const { disk } = question;
  // Thousands of files share a few folders.
  const links = new Map<string, string | null>();
  const readLink = (path: string) => {
    if (!links.has(path)) links.set(path, disk?.readLink(path) ?? null);
    return links.get(path) ?? null;
  };
  const { places, isSecret } = createJudge({ ...question, disk: disk && { ...disk, readLink } });
  const searched = placesOf(question.call, places);
  const tests = [
    ...withheldSpecs(question.rules).map((spec) => (found: Found) => placesMatch(spec, found, places, true)),
    (found: Found) => question.mode !== 'bypass' && found.some((place) => place !== null && isSecret(place)),
  ].filter((holds) => !holds(searched));
  return (path) => {
    const found = places.locate(path);
    return tests.some((holds) => holds(found)) || (tests.length > 0 && found.includes(null));
  };
}
