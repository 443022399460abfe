// A chat file may come from another version, a sync conflict or an editor. A field of the wrong kind is left out, so that
// the rest of the conversation still shows. Fields that are not named here pass as they are.

/** Gives the value, mended in place, or nothing where it can't be used. */
type Shape = (value: unknown) => unknown;

/**
 * `typeof` gives 'object' for null and arrays too, so both are ruled out by hand.
 */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const text: Shape = (value) => (typeof value === 'string' ? value : undefined);
/**
 * Zero passes; negative numbers and NaN fail the comparison.
 */
const amount: Shape = (value) => (typeof value === 'number' && value >= 0 ? value : undefined);

/**
 * The filter keeps the original entries and uses the shape's result only as a verdict, which works
 * because records are mended in place. `['a', 3]` under `list(text)` becomes `['a']`; a list that
 * loses every entry stays as `[]`, and so still counts as present where it is required.
 */
const list =
  (entry: Shape): Shape =>
  (value) =>
    Array.isArray(value) ? value.filter((each) => entry(each) !== undefined) : undefined;

/** Without one of the `required` fields the record is of no use. */
function record(fields: Record<string, Shape> = {}, ...required: string[]): Shape {
  const shapes = Object.entries(fields);
  return (value) => {
    if (!isRecord(value)) return undefined;
    for (const [name, shape] of shapes) {
      if (!(name in value)) continue;
      value[name] = shape(value[name]);
      // The key itself must go: the `in` test below would count one that holds undefined as
      // present.
      if (value[name] === undefined) delete value[name];
    }
    // Checked after the mending, so a required field of the wrong kind costs the whole record: a
    // note `{ ref: 'a', title: 5 }` loses its title and is then dropped.
    return required.every((name) => name in value) ? value : undefined;
  };
}

/**
 * `all(text, 'id', 'name')` gives `{ id: text, name: text }`, to be spread among other fields.
 */
const all = (shape: Shape, ...names: string[]) => Object.fromEntries(names.map((name) => [name, shape]));

const attachments = {
  ...all(list(text), 'images', 'files'),
  ...all(text, 'card', 'skill'),
  chips: list(record()),
  via: record({ widget: text }),
  notes: list(record(all(text, 'ref', 'title'), 'ref', 'title')),
};

const outbox = record(all(text, 'id', 'text', 'display'), 'text');
/**
 * Calls nest through `sub.tools`. The arrow looks `call` up only when a value is checked;
 * `list(call)` would read the constant before it is set and throw on load.
 */
const calls: Shape = list((value) => call(value));
const call = record(
  {
    ...all(text, 'id', 'name', 'detail', 'path'),
    ...all(amount, 'at', 'ms'),
    ...all(record(), 'args', 't'),
    kvr: record({ ...all(text, 'out', 'diff', 'live'), media: list(text) }),
    widget: record({ ...all(text, 'id', 'title', 'fallback', 'html', 'err'), loading: list(text), h: amount }, 'id'),
    sub: record({ tools: calls, outbox, ...all(text, 'text', 'kind', 'error') }, 'tools'),
    wf: record(
      { title: text, outbox, entries: list(record()), ...all(list(text), 'logs', 'scriptErrors') },
      ...['title', 'entries', 'logs', 'scriptErrors'],
    ),
  },
  'id',
  'name',
);

const options = list(record(all(text, 'label', 'description'), 'label'));
const questions = list(record({ ...all(text, 'key', 'question', 'header'), options }, 'key', 'question'));

const harness = record(all(text, 'shell', 'session', 'model', 'effort'), 'shell');

/**
 * A card that lacks one of these goes alone: the `transfer` around it requires nothing and stays,
 * so the message still marks where the conversation moved.
 */
const transferCard = record(
  { id: text, notes: list(text), privacy: list(record()), ...all(record(), 'from', 'to', 'counts', 'lost') },
  ...['notes', 'from', 'to', 'counts', 'lost'],
);

/**
 * Nothing is required, so a message keeps its place whatever fields it loses; only an entry that
 * is no object is dropped.
 */
const message = record({
  transfer: record({ card: transferCard, prev: harness, forkBase: amount, ...all(text, 'handoff', 'source') }),
  ...attachments,
  ...all(text, 'cp', 'sent', 'thinkText', 'error', 'errorRaw', 'note', 'noteSource', 'kvrHead', 'kvrCp'),
  textItems: list(text),
  asks: list(record({ ...all(text, 'id', 'title', 'detail'), answers: record(), questions }, 'id', 'questions')),
  ...all(amount, 'ctx', 'ms', 'started', 'thinkMs'),
  ...all(record(), 'errInfo', 'usage', 'metrics'),
  tools: calls,
  approvals: list(record(all(text, 'tool', 'title', 'detail', 'reason', 'answer'), 'tool', 'title')),
  plans: list(record(all(text, 'id', 'text'), 'id', 'text')),
});

/**
 * Changes the object it is given and returns that same one, or undefined for anything but an
 * object. `messages` that is no array is removed, so callers can't count on the field.
 */
export const mendChat = record({
  ...all(text, 'title', 'created', 'updated', 'project', 'parent', 'reviewReport'),
  ...all(text, 'engine', 'vibeMode', 'effort', 'perm'),
  ...all(amount, 'sideBase', 'ctxCap', 'forkBase', 'turnOpen'),
  harness,
  goal: record({ ...all(text, 'objective', 'status'), ...all(amount, 'tokensUsed', 'timeUsedSeconds') }),
  workingCopy: record(all(text, 'branch', 'of', 'owner'), 'branch', 'of'),
  model: record(all(text, 'provider', 'model'), 'provider', 'model'),
  changed: list(text),
  ops: list(record(all(record(), 'entry', 'change'), 'entry', 'change')),
  queued: list(record({ ...attachments, ...all(text, 'id', 'text', 'send') }, 'id', 'text')),
  messages: list(message),
});
