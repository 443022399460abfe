/*
 * Checks, merges, stores and renders a song's brief: a nested record in which the table of fields
 * decides which paths exist. `setBrief` refuses unknown paths and bad values, flattens what is
 * left into maps from path to value, merges the user's with the agents', and keeps the result
 * nested again. `stored` reads that record back part by part, whatever its shape, for
 * `briefState`, `briefView` and the next `setBrief`. `seedBrief` touches no song: it proposes a
 * brief from measurements and a description. The same `faultOf` judges values on all these ways,
 * so a new kind of field needs a case there and, if it isn't plain text, in `told`.
 */
import {
  BRIEF_FIELDS,
  BRIEF_GROUPS,
  type BriefField,
  type BriefIssue,
  type BriefSeedReply,
  type BriefState,
  type ProvenanceMark,
  REFUSALS,
  type StageName,
  type Texts,
} from '@lumivane/core/music';
import { refusal, type Song } from '../engine/index.ts';
import { isFields } from './record.ts';

type Fields = Record<string, unknown>;
type Brief = Pick<BriefState, 'brief' | 'userWritten' | 'provenance' | 'briefRev' | 'changes'>;

const NAME = 'brief';
/**
 * Entries kept of the log of changes; older ones drop off its front.
 */
const CHANGES = 20;
/** Characters of one answer. */
const LONGEST = 2000;
/**
 * The marks as values, for checks at run time: `stored` drops a mark that is missing here.
 */
const MARKS: readonly ProvenanceMark[] = ['user', 'agent', 'described', 'measured', 'default', 'annotated'];
/**
 * One capital letter, at most one accidental and a one-digit octave: A3, C#4 and B♭-1 pass, a3 and
 * C10 don't.
 */
const PITCH = /^[A-G](?:#|♯|b|♭)?-?\d$/;

const isMark = (value: unknown): value is ProvenanceMark => (MARKS as readonly unknown[]).includes(value);

/**
 * Reads own properties only, so a path such as `constructor` finds nothing. Once a step is
 * missing, the rest of the path gives undefined as well.
 */
export function valueAt(record: unknown, path: string): unknown {
  return path
    .split('.')
    .reduce((value, name) => (isFields(value) && Object.hasOwn(value, name) ? value[name] : undefined), record);
}

/** Paths come from the table of fields alone, so no name of an object's own is among them. */
function put(record: Fields, path: string, value: unknown): void {
  const names = path.split('.');
  const last = names.pop() as string;
  let inner = record;
  for (const name of names) {
    // A step that is missing, or holds something other than a record, becomes an empty record:
    // putting A3 at `vocal.lowest` into {} gives { vocal: { lowest: 'A3' } }.
    if (!isFields(inner[name])) inner[name] = {};
    inner = inner[name] as Fields;
  }
  inner[last] = value;
}

/**
 * Zero and false are values, not gaps: a flag set to false is checked, stored and told like any
 * other.
 */
const isEmpty = (value: unknown) =>
  value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0);

/** The fields that are set, by their paths. */
const filled = (record: unknown): Map<string, unknown> =>
  new Map(
    BRIEF_FIELDS.flatMap(({ path }) => {
      // Reads just the paths of the table, so other names in a stored brief disappear the next
      // time `setBrief` writes it.
      const value = valueAt(record, path);
      return isEmpty(value) ? [] : [[path, value] as const];
    }),
  );

const KNOWN: ReadonlySet<string> = new Set(BRIEF_FIELDS.map(({ path }) => path));

/** Paths that no field has. */
const unknownIn = (record: Fields, above = ''): string[] =>
  Object.entries(record).flatMap(([name, value]) => {
    const path = above + name;
    // A known path ends the search, so what lies inside a list or record that is itself a field is
    // left to `faultOf`.
    if (KNOWN.has(path)) return [];
    return isFields(value) ? unknownIn(value, `${path}.`) : [path];
  });

/**
 * Turns the pairs that `filled` yields back into a nested record.
 */
function nested(fields: Iterable<readonly [string, unknown]>): Fields {
  const record: Fields = {};
  for (const [path, value] of fields) put(record, path, value);
  return record;
}

/**
 * Gives the message in the language asked for, or undefined when the value fits. Callers sort out
 * empty values first, because an empty one would fail here as the wrong type.
 */
function faultOf(
  { kind, min, max, choices, of = [] }: BriefField,
  value: unknown,
  lang: keyof Texts,
): string | undefined {
  const say = (zh: string, en: string) => (lang === 'zh' ? zh : en);
  switch (kind) {
    case 'number':
    case 'whole':
      if (typeof value !== 'number' || !Number.isFinite(value)) return say('要填数字', 'Must be a number');
      if (kind === 'whole' && !Number.isInteger(value)) return say('要填整数', 'Must be a whole number');
      // Both limits are inclusive. A limit that the field doesn't have is replaced by the value
      // itself, which never fails the comparison.
      if (value < (min ?? value) || value > (max ?? value))
        return say(`要在 ${min} 到 ${max} 之间`, `Must be between ${min} and ${max}`);
      return undefined;
    case 'flag':
      return typeof value === 'boolean' ? undefined : say('要填是或否', 'Must be yes or no');
    case 'choice': {
      // Compared as text, so the number 4 passes for the choice '4'; `told` looks choices up in
      // the same way.
      const known = choices?.map((choice) => choice.value) ?? [];
      return known.includes(String(value))
        ? undefined
        : say(`只能是 ${known.join('、')}`, `Must be one of ${known.join(', ')}`);
    }
    case 'texts':
      return Array.isArray(value) && value.every((one) => typeof one === 'string')
        ? undefined
        : say('要填一列文字', 'Must be a list of texts');
    case 'records': {
      if (!Array.isArray(value) || !value.every(isFields)) return say('要填一列记录', 'Must be a list of records');
      // Inside a list of records a field's path is a plain property name. Empty properties are
      // skipped, and the first fault found stands for the whole list.
      for (const record of value)
        for (const field of of) {
          const fault = isEmpty(record[field.path]) ? undefined : faultOf(field, record[field.path], lang);
          if (fault) return `${field.name[lang]}: ${fault}`;
        }
      return undefined;
    }
    case 'pitch':
      return typeof value === 'string' && PITCH.test(value)
        ? undefined
        : say('要写成音名，如 A3', 'Must be a note such as A3');
    default:
      if (typeof value !== 'string') return say('要填文字', 'Must be a text');
      return value.length <= LONGEST
        ? undefined
        : say(`太长了，最多 ${LONGEST} 个字`, `Too long: at most ${LONGEST} characters`);
  }
}

const STEPS: Record<string, number> = { C: 0, D: 2, E: 4, F: 5, G: 7, A: 9, B: 11 };
/**
 * Counts semitones so that notes can be compared: A3 is 12 * (3 + 1) + 9 = 57, and Bb3 is 12 * 4 +
 * 11 - 1 = 58. Anything that isn't a note gives NaN.
 */
function pitchOf(name: unknown): number {
  if (typeof name !== 'string' || !PITCH.test(name)) return Number.NaN;
  const sharp = /[#♯]/.test(name) ? 1 : /.[b♭]/.test(name) ? -1 : 0;
  return 12 * (Number(/-?\d$/.exec(name)?.[0]) + 1) + STEPS[name[0]] + sharp;
}

/** What is wrong with a brief, field by field. */
export function briefIssues(brief: unknown, lang: keyof Texts, assets?: unknown): BriefIssue[] {
  // At most one issue for each field. Paths that aren't in the table go unnoticed here; `setBrief`
  // looks for them itself.
  const issues: BriefIssue[] = BRIEF_FIELDS.flatMap((field) => {
    const value = valueAt(brief, field.path);
    const message = isEmpty(value) ? undefined : faultOf(field, value, lang);
    return message ? [{ field: field.path, severity: 'error' as const, message }] : [];
  });
  const ranges = [
    ['vocal.lowest', 'vocal.highest'],
    ['vocal.comfortLow', 'vocal.comfortHigh'],
  ] as const;
  // Equal notes pass. If either end is missing or malformed, its NaN makes the comparison false,
  // and no issue is added.
  for (const [low, high] of ranges)
    if (pitchOf(valueAt(brief, low)) > pitchOf(valueAt(brief, high)))
      issues.push({
        field: high,
        severity: 'error',
        message: lang === 'zh' ? '比最低的音还低' : 'Lower than the lowest note',
      });
  const bank = valueAt(brief, 'vocal.voicebank.assetId');
  // The assets may be a bare list or a record that holds the list under `assets`. Without a list
  // the voice isn't checked, as in `setBrief`, which passes none.
  const singers = isFields(assets) ? assets.assets : assets;
  if (typeof bank === 'string' && bank !== '' && Array.isArray(singers)) {
    const isKnown = singers
      .filter(isFields)
      .some(({ name, path, absolutePath }) => [name, path, absolutePath].includes(bank));
    if (!isKnown)
      issues.push({
        field: 'vocal.voicebank.assetId',
        severity: 'warn',
        message: lang === 'zh' ? '这台电脑上没有这个声库' : 'This computer has no such voice',
      });
  }
  return issues;
}

/**
 * Each part falls back to its own empty value, so one damaged part doesn't cost the others. The
 * values within the brief aren't checked here, which is why `briefView` checks them again.
 */
function stored(song: Song): Brief {
  const record = song.record(NAME);
  const { userWritten, brief, provenance, briefRev, changes } = isFields(record) ? record : ({} as Fields);
  const marks = isFields(provenance) ? Object.entries(provenance).filter(([, mark]) => isMark(mark)) : [];
  return {
    userWritten: isFields(userWritten) ? userWritten : {},
    brief: isFields(brief) ? brief : {},
    provenance: Object.fromEntries(marks) as Brief['provenance'],
    briefRev: typeof briefRev === 'number' ? briefRev : 0,
    changes: Array.isArray(changes) ? (changes.filter(isFields) as unknown as Brief['changes']) : [],
  };
}

export function briefState(song: Song, started: boolean): BriefState {
  const brief = stored(song);
  return { hasBrief: filled(brief.brief).size > 0, started, ...brief };
}

interface BriefChange {
  brief: unknown;
  by: 'user' | 'agent';
  /** Where the user's values come from, when a reference has brought them. */
  provenance?: unknown;
  lang: keyof Texts;
}

/** The user's words stand; an agent fills only what they leave open, and may change what agents have filled. */
export function setBrief(song: Song, { brief: given, by, provenance, lang }: BriefChange): void {
  // All checks come before `song.keep`, so a refused brief leaves the stored one untouched.
  if (!isFields(given))
    throw refusal(REFUSALS.badRequest, '参数不对：brief 应该是对象', 'Wrong argument: brief must be an object');
  const [unknown] = unknownIn(given);
  if (unknown) {
    const known = BRIEF_FIELDS.map(({ path }) => path).join(', ');
    throw refusal(
      REFUSALS.badRequest,
      `参数不对：方案里没有 ${unknown}；有：${known}`,
      `Wrong argument: the brief has no ${unknown}; there are: ${known}`,
    );
  }
  const [fault] = briefIssues(given, lang).filter(({ severity }) => severity === 'error');
  if (fault) {
    const text = `brief.${fault.field}: ${fault.message}`;
    throw refusal(REFUSALS.badRequest, `参数不对：${text}`, `Wrong argument: ${text}`);
  }
  const now = stored(song);
  const before = filled(now.brief);
  // A user's brief replaces all that the user wrote before: a path left out is withdrawn. For an
  // agent the user's earlier values are taken as they stand.
  const users = by === 'user' ? filled(given) : filled(now.userWritten);
  // Values that agents filled survive from the stored brief, whoever writes now; the mark 'agent'
  // alone tells them apart.
  const others = new Map([...before].filter(([path]) => now.provenance[path] === 'agent'));
  if (by === 'agent') for (const [path, value] of filled(given)) others.set(path, value);
  // Later entries win in a Map, so the user's go last: with the user's `rhythm.bpm` at 90, an
  // agent that sends 120 and a root of D changes only the root.
  const whole = new Map([...others, ...users]);
  // Paths from before and after are both compared, so a removed value counts as a change; as JSON
  // text, lists are equal by content.
  const fields = [...new Set([...before.keys(), ...whole.keys()])].filter(
    (path) => JSON.stringify(before.get(path)) !== JSON.stringify(whole.get(path)),
  );
  // A mark of 'agent' sent along with a user's value isn't accepted, since the next call would
  // then treat that value as an agent's. An unchanged value keeps its earlier mark, and a changed
  // one without a mark becomes 'user'.
  const markOf = (path: string): ProvenanceMark => {
    if (!users.has(path)) return 'agent';
    const mark = isFields(provenance) ? provenance[path] : undefined;
    if (by === 'user' && isMark(mark) && mark !== 'agent') return mark;
    const known = now.provenance[path];
    return !fields.includes(path) && known && known !== 'agent' ? known : 'user';
  };
  // Counts changes of values only. When a user confirms a value that an agent had filled, its
  // owner and mark change, but neither the revision nor the log does.
  const briefRev = now.briefRev + (fields.length > 0 ? 1 : 0);
  const changes = fields.length > 0 ? [...now.changes, { rev: briefRev, by, fields }].slice(-CHANGES) : now.changes;
  song.keep(NAME, {
    userWritten: nested(users),
    brief: nested(whole),
    provenance: Object.fromEntries([...whole.keys()].map((path) => [path, markOf(path)])),
    briefRev,
    changes,
  } satisfies Brief);
}

/**
 * Relies on a value that `faultOf` has passed: the casts to lists below check nothing.
 */
function told({ kind, choices, of = [] }: BriefField, value: unknown, lang: keyof Texts): string {
  if (kind === 'choice') return choices?.find((choice) => choice.value === String(value))?.name[lang] ?? String(value);
  if (kind === 'flag') return lang === 'zh' ? (value ? '是' : '否') : value ? 'yes' : 'no';
  if (kind === 'texts') return (value as string[]).join(lang === 'zh' ? '、' : ', ');
  if (kind !== 'records') return String(value);
  const record = (one: Fields) =>
    of
      .filter(({ path }) => !isEmpty(one[path]))
      .map((field) => `${field.name[lang]} ${told(field, one[field.path], lang)}`)
      .join(', ');
  return (value as Fields[]).map(record).join('; ');
}

/** What the agents of a stage read of the brief; nothing when it says nothing for them. */
export function briefView(song: Song, stage: StageName, lang: keyof Texts): string {
  const { brief } = stored(song);
  return BRIEF_GROUPS.filter(({ stages }) => stages.includes(stage))
    .flatMap(({ name, fields }) => {
      const lines = fields.flatMap((field) => {
        const value = valueAt(brief, field.path);
        // The file may come from anywhere.
        if (isEmpty(value) || faultOf(field, value, lang)) return [];
        // Line breaks within a value become spaces, so a value can't start a line of its own in
        // the prompt.
        return [`- ${field.name[lang]}: ${told(field, value, lang).replace(/\s+/g, ' ')}`];
      });
      // A group without lines loses its heading too, so a brief with nothing for the stage gives
      // an empty string.
      return lines.length > 0 ? [`${name[lang]}`, ...lines] : [];
    })
    .join('\n');
}

interface SeedSource {
  analysis: unknown;
  measure?: unknown;
  styleBrief?: unknown;
  lang: keyof Texts;
}

/** By brief field, where a reference's measurements may hold its value. */
const MEASURED: Record<string, readonly string[]> = {
  'rhythm.bpm': ['tempo.bpm', 'bpm'],
  'rhythm.numerator': ['tempo.beatsPerBar', 'meter.numerator'],
  'harmony.root': ['key.root', 'key.tonic'],
  'harmony.scale': ['key.scale', 'key.mode'],
  'delivery.seconds': ['seconds', 'durationS', 'duration'],
  'mix.rangeLu': ['lraLu', 'loudness.range', 'range'],
  'mix.vocalRelLu': ['vocalRelLu'],
  'mix.tiltDbPerOct': ['spectralTiltDbPerOct'],
};

/** A brief made from the analysis of another song. */
export function seedBrief({ analysis, measure, styleBrief, lang }: SeedSource): BriefSeedReply {
  if (!isFields(analysis))
    return {
      ok: false,
      error: lang === 'zh' ? '分析文件里没有能用的内容' : 'The analysis holds nothing that can be used',
    };
  const described = isFields(styleBrief) ? styleBrief : {};
  // A key name such as 'A minor' is split into root 'A' and scale 'minor', and replaces the whole
  // `key` record. With fewer than two words the analysis stays as it is.
  const [root, scale] = String(valueAt(analysis, 'key.name') ?? '').split(' ');
  const heard = root && scale ? { ...analysis, key: { root, scale } } : analysis;
  const brief: Fields = {};
  const provenance: Record<string, ProvenanceMark> = {};
  const contradictions: { field: string; note: string }[] = [];
  for (const field of BRIEF_FIELDS) {
    const { path } = field;
    const fits = (value: unknown) => !isEmpty(value) && faultOf(field, value, lang) === undefined;
    // Places are tried in order, and at each one `measure` comes before the analysis. The first
    // value that fits the field wins, so an unusable one doesn't hide a later one.
    const found = (MEASURED[path] ?? []).flatMap((place) => [valueAt(measure, place), valueAt(heard, place)]);
    // Rounded to one decimal before the check: 92.46 becomes 92.5, and 3.04 becomes 3, which then
    // passes as a whole number.
    const rounded = found.map((value) => (typeof value === 'number' ? Math.round(value * 10) / 10 : value));
    const measured = rounded.find(fits);
    const said = [valueAt(described, path)].find(fits);
    const value = measured ?? said;
    if (value === undefined) continue;
    put(brief, path, value);
    provenance[path] = measured === undefined ? 'described' : 'measured';
    // Numbers may differ by 3% of the measured one: at 120 that is 3.6, so a described 123 agrees
    // and 124 is reported. Other values are compared as text. The measured value is used either
    // way.
    const isOff =
      typeof measured === 'number' && typeof said === 'number'
        ? Math.abs(measured - said) > Math.abs(measured) * 0.03
        : measured !== undefined && said !== undefined && String(measured) !== String(said);
    if (isOff)
      contradictions.push({
        field: field.name[lang],
        note:
          lang === 'zh' ? `描述里是 ${said}，测出来是 ${measured}` : `described as ${said}, measured as ${measured}`,
      });
  }
  // Only top-level names are compared, so an unknown name inside a known group isn't listed.
  const groups = new Set(BRIEF_FIELDS.map(({ path }) => path.split('.')[0]));
  const unmapped = Object.keys(described)
    .filter((name) => !groups.has(name))
    .map((name) => ({
      from: name,
      reason: lang === 'zh' ? '方案里没有对应的一项' : 'The brief has no field for it',
    }));
  return { ok: true, seed: { brief, provenance, contradictions, unmapped, notes: [] } };
}
