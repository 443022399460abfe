// One tool that a provider doesn't like costs the whole request, and so the conversation. Some take only schemas of draft
// 2020-12, some no references or alternatives at the top, some want a type in every place.
import { isRecord, recordsIn } from '@lumivane/core/formats';
import { decodeAddress } from '@lumivane/core/text';

type Schema = Record<string, unknown>;

/** References followed on the way to a schema. A second time, one is not gone into. */
type Way = readonly string[];

/**
 * Two brakes with different reach: the depth ends one long branch, the nodes end a schema that is
 * broad everywhere. Past either, `mended` gives a bare type or anything, so the result becomes
 * looser and not invalid.
 */
const MAX_DEPTH = 12;
const MAX_NODES = 2000;
/**
 * Property names outside this pattern aren't declared; `objectParts` tells of them in the
 * description.
 */
const NAME = /^[\w.-]{1,64}$/;
/** Regular expressions that mean nothing, or something else, outside JavaScript. */
const OWN_TO_JS = /\\[pPkc]|\\u\{|\(\?<\w/;

const scalars = [{ type: 'string' }, { type: 'number' }, { type: 'boolean' }, { type: 'object' }];
const listOf = (items: Schema) => ({ type: 'array', items });
/** Anything, for those who want to be told a type. */
const ANYTHING = { anyOf: [...scalars, listOf({ anyOf: [...scalars, listOf({ anyOf: scalars })] })] };

/**
 * A limit written as text, such as `minLength: '1'`, fails these checks and is dropped by `pick`.
 */
const isCount = (value: unknown) => Number.isInteger(value) && (value as number) >= 0;
const isNumber = (value: unknown) => Number.isFinite(value);
const isFlag = (value: unknown) => typeof value === 'boolean';
const isText = (value: unknown) => typeof value === 'string';

function isPattern(value: unknown): boolean {
  try {
    // The pattern must also compile with the `u` flag: `(?P<y>a)` throws there, and the limit is
    // left out.
    return typeof value === 'string' && !OWN_TO_JS.test(value) && Boolean(new RegExp(value, 'u'));
  } catch {
    return false;
  }
}

type Checks = Record<string, (value: unknown) => boolean>;

const numeric: Checks = {
  minimum: isNumber,
  maximum: isNumber,
  exclusiveMinimum: isNumber,
  exclusiveMaximum: isNumber,
  multipleOf: (value) => isNumber(value) && (value as number) > 0,
};
/** What each type may be held to. */
const LIMITS: Record<string, Checks> = {
  string: { minLength: isCount, maxLength: isCount, pattern: isPattern, format: isText },
  number: numeric,
  integer: numeric,
  boolean: {},
  null: {},
  array: { minItems: isCount, maxItems: isCount, uniqueItems: isFlag },
  object: { minProperties: isCount, maxProperties: isCount },
};
/** Words by which a schema without a type shows what it is for. */
const SIGNS: [type: string, words: string[]][] = [
  ['object', ['properties', 'additionalProperties', 'patternProperties', 'propertyNames']],
  ['array', ['items', 'prefixItems', ...Object.keys(LIMITS.array!)]],
  ['string', Object.keys(LIMITS.string!)],
  ['number', Object.keys(numeric)],
];
const NOTES: Checks = { title: isText, description: isText, default: () => true, examples: Array.isArray };

/**
 * Keeps the words that `checks` knows and whose value passes. `hasOwn` matters, as a schema word
 * like `constructor` would otherwise find a function on the prototype.
 */
const pick = (schema: Schema, checks: Checks): Schema =>
  Object.fromEntries(
    Object.entries(schema).filter(([name, value]) => Object.hasOwn(checks, name) && checks[name]!(value)),
  );

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((each) => typeof each === 'string') : [];
/**
 * Equal means the same JSON text, so two schemas with the same words in another order both stay.
 * The place of the first one is kept.
 */
const distinct = <T>(values: readonly T[]): T[] => [
  ...new Map(values.map((one) => [JSON.stringify(one), one])).values(),
];
const addTo = (description: unknown, note: string) => [description, note].filter(isText).join(' ');

const isOf = (type: string) => (value: unknown) => {
  // Null and lists come first because `typeof` calls both of them an object.
  if (value === null) return type === 'null';
  if (Array.isArray(value)) return type === 'array';
  return type === 'integer' ? Number.isInteger(value) : typeof value === type;
};

/** What holds where both do. */
function both(one: Schema, other: Schema): Schema {
  // For a word on both sides, the value of `other` stands, so the order of the arguments matters.
  // Properties and required names are merged below instead.
  const joined: Schema = { ...one, ...other };
  if (isRecord(one.properties) && isRecord(other.properties)) {
    const all = new Map(Object.entries(one.properties));
    // A property described on both sides becomes an `allOf` of the two, which `whole` resolves
    // once that property is mended.
    for (const [name, value] of Object.entries(other.properties))
      all.set(name, all.has(name) ? { allOf: [all.get(name), value] } : value);
    joined.properties = Object.fromEntries(all);
  }
  const required = distinct([...texts(one.required), ...texts(other.required)]);
  if (required.length > 0) joined.required = required;
  return joined;
}

function createMending(root: Schema, anything: Schema, limitsOf = LIMITS) {
  // Shared by all the functions inside, so it counts over one entire schema. Each call of
  // `createMending` starts at zero.
  let nodes = 0;

  function target(ref: string): Schema | undefined {
    // Only `#` and paths starting with `#/` are looked up. For `other.json` or `#anchor` there is
    // no target, and the reference simply falls away.
    if (!/^#(?:\/|$)/.test(ref)) return undefined;
    let found: unknown = root;
    for (const part of ref.split('/').slice(1)) {
      // `~1` has to be replaced before `~0`, or `~01` would end as a slash and not as `~1`. So
      // `#/$defs/Color~1s` leads to the key `Color/s`.
      const name = decodeAddress(part).replaceAll('~1', '/').replaceAll('~0', '~');
      // `Object(found)` lets a path that breaks off go on as undefined without throwing, and
      // `hasOwn` keeps it from reaching inherited members.
      found = Object.hasOwn(Object(found), name) ? (found as Schema)[name] : undefined;
    }
    return isRecord(found) ? found : undefined;
  }

  /** The schema with what it refers to, and with all that must hold at once. */
  function whole(schema: Schema, way: Way): [Schema, Way] {
    const { $ref, allOf, ...own } = schema;
    // Over the limit, the reference and the `allOf` are dropped and nothing further is followed.
    // This also ends definitions that would multiply without repeating on one way.
    if (nodes++ > MAX_NODES) return [own, way];
    let joined: Schema = {};
    let gone = way;
    // The references followed inside a part are handed back as well, so that a place further down
    // knows them and doesn't start on the same one again.
    const add = (part: Schema, from: Way) => {
      const [more, further] = whole(part, from);
      joined = both(joined, more);
      gone = distinct([...gone, ...further]);
    };
    if (typeof $ref === 'string') {
      const meant = target($ref);
      // A reference already on the way isn't entered again; only the types of its target remain. A
      // `Node` whose parts are nodes thus ends in a plain `{ type: 'object' }` instead of running
      // on.
      if (meant && !way.includes($ref)) add(meant, [...way, $ref]);
      else if (meant) joined = { type: typesOf(meant) };
    }
    // Each part starts from `way`, not from `gone`, so two parts side by side may follow the same
    // reference.
    for (const part of recordsIn(allOf)) add(part, way);
    // What stands beside the reference goes last and so prevails over what was referred to.
    return [both(joined, own), gone];
  }

  function typesOf(schema: Schema): string[] {
    // Takes one type or a list of them and drops unknown names such as `any`.
    const named = [schema.type].flat().filter((type) => typeof type === 'string' && Object.hasOwn(LIMITS, type));
    if (named.length > 0) return distinct([...(named as string[]), ...(schema.nullable === true ? ['null'] : [])]);
    const values = 'const' in schema ? [schema.const] : Array.isArray(schema.enum) ? schema.enum : [];
    if (values.length > 0) {
      const types = ['string', 'integer', 'number', 'boolean', 'null', 'object', 'array'];
      // The first match counts, and `integer` stands before `number`: `['x', 1, null]` gives
      // string, integer and null, while 1.5 gives number.
      return distinct(values.flatMap((value) => types.find((type) => isOf(type)(value)) ?? []));
    }
    // A type was named but is of no use, so nothing is guessed from other words; `mended` then
    // falls back to anything.
    if (schema.type !== undefined) return [];
    // Only the first sign counts, so with both `properties` and `items` the schema is taken for an
    // object.
    return SIGNS.filter(([, words]) => words.some((word) => word in schema))
      .map(([type]) => type)
      .slice(0, 1);
  }

  function arrayParts(schema: Schema, way: Way, depth: number): Schema {
    const { items, prefixItems, additionalItems } = schema;
    // Tuples come as `prefixItems` in draft 2020-12 and as a list in `items` before it. What may
    // follow the places is then said by `items` or by `additionalItems`.
    const places = Array.isArray(prefixItems) ? prefixItems : Array.isArray(items) ? items : undefined;
    if (!places) return { items: mended(items, way, depth) };
    const rest = Array.isArray(items) ? additionalItems : items;
    const kinds = distinct(places.map((one) => mended(one, way, depth)));
    const more = isRecord(rest) ? [mended(rest, way, depth)] : [];
    // Places and followers become one set of kinds: a single kind stands alone, several become an
    // `anyOf`. Their order is lost in this, hence the note in the description when the places
    // differ.
    const all = distinct([...kinds, ...more]);
    return {
      items: all.length === 1 ? all[0] : all.length === 0 ? anything : { anyOf: all },
      ...(rest === false && { maxItems: places.length }),
      ...(kinds.length > 1 && { description: addTo(schema.description, `In this order: ${JSON.stringify(kinds)}`) }),
    };
  }

  function objectParts(schema: Schema, way: Way, depth: number): Schema {
    const { properties, additionalProperties, patternProperties } = schema;
    // A property whose schema is `false` accepts no value, so it isn't offered at all.
    const given = isRecord(properties) ? Object.entries(properties).filter(([, one]) => one !== false) : undefined;
    const fields = (given ?? []).map(([name, one]) => [name, mended(one, way, depth)] as const);
    const named = Object.fromEntries(fields.filter(([name]) => NAME.test(name)));
    const others = fields.filter(([name]) => !NAME.test(name));
    // Older drafts mark the property itself with `required: true`; both ways of writing it are
    // read.
    const isNeeded = ([name, one]: [string, unknown]) =>
      texts(schema.required).includes(name) || (isRecord(one) && one.required === true);
    // A name that isn't declared can't be demanded: of `$filter`, `id` and `gone`, with only `id`
    // both given and well named, `id` stays.
    const required = (given ?? [])
      .filter(isNeeded)
      .map(([name]) => name)
      .filter((name) => Object.hasOwn(named, name));
    const matching = isRecord(patternProperties) ? Object.values(patternProperties) : [];
    // With one pattern and no schema for other names, the pattern's schema is used for all
    // additional names: `^x` with `enum: [1]` lets other keys hold only 1.
    const rest = matching.length === 1 && !isRecord(additionalProperties) ? matching[0] : additionalProperties;
    // Names told in the description, or several patterns, need `additionalProperties` open.
    // Leaving it `false` would refuse arguments that the tool itself takes.
    const open = others.length > 0 || matching.length > 1;
    return {
      ...(given && { properties: named }),
      ...((required.length > 0 || Array.isArray(schema.required)) && { required }),
      ...(isRecord(rest) && { additionalProperties: Object.keys(rest).length === 0 || mended(rest, way, depth) }),
      ...(isFlag(rest) && { additionalProperties: open || rest }),
      ...(others.length > 0 && {
        description: addTo(schema.description, `Also takes: ${JSON.stringify(Object.fromEntries(others))}`),
      }),
    };
  }

  function ofType(type: string, schema: Schema, way: Way, depth: number): Schema {
    // Each type gets only its own values: of `['x', 1, null]` the string keeps `['x']`, and null
    // its own null.
    const values = Array.isArray(schema.enum) ? distinct(schema.enum.filter(isOf(type))) : [];
    const limits = pick(schema, limitsOf[type]!);
    // In older drafts these are marks on the limits beside them.
    if (schema.exclusiveMinimum === true) limits.exclusiveMinimum = schema.minimum;
    // `true` is no number, so `pick` has already left the mark out. A maximum of 10 so marked ends
    // as `maximum: 10` with `exclusiveMaximum: 10`.
    if (schema.exclusiveMaximum === true) limits.exclusiveMaximum = schema.maximum;
    // The parts for lists and objects are spread last, so a `maxItems` counted from the places
    // replaces the one that was written.
    return {
      type,
      ...limits,
      ...(values.length > 0 && { enum: values }),
      ...('const' in schema && isOf(type)(schema.const) && { const: schema.const }),
      ...(type === 'array' && arrayParts(schema, way, depth)),
      ...(type === 'object' && objectParts(schema, way, depth)),
    };
  }

  /** The alternatives among which a value may choose, each whole; nothing where they only add conditions. */
  function choices(schema: Schema, way: Way): [Schema, Way][] {
    const { anyOf, oneOf, ...rest } = schema;
    // Title, description and the like stay with the parent, or they would be repeated in every
    // alternative.
    const shared = Object.fromEntries(Object.entries(rest).filter(([name]) => !Object.hasOwn(NOTES, name)));
    const given = recordsIn(anyOf ?? oneOf).map((one): [Schema, Way] => whole(one, way));
    const isKind = ([one]: [Schema, Way]) => Boolean(one.anyOf ?? one.oneOf) || typesOf(one).length > 0;
    // One alternative without a type of its own, such as a bare `required`, makes the whole set
    // count as conditions. The result is then empty, and `mended` goes by the schema's own types.
    return given.every(isKind) ? given.map(([one, gone]) => [both(shared, one), gone]) : [];
  }

  function mended(given: unknown, way: Way, depth: number): Schema {
    // Covers `true`, a missing schema and nonsense such as `items: 3` alike.
    if (!isRecord(given)) return anything;
    const [schema, gone] = whole(given, way);
    const notes = pick(schema, NOTES);
    if (depth >= MAX_DEPTH || nodes > MAX_NODES) {
      // A bare `array` would lack its `items`, so at the limit a list is replaced by `anything`.
      const [type] = typesOf(schema);
      return { ...(type && type !== 'array' ? { type } : anything), ...notes };
    }
    const parts = choices(schema, gone);
    const types = typesOf(schema);
    const kinds =
      parts.length > 0
        ? parts.flatMap(([one, further]) => {
            const kind = mended(one, further, depth + 1);
            // An alternative that is nothing but an `anyOf` is merged into this level. One that
            // also has a title or description stays nested, so that its note isn't lost.
            return Object.keys(kind).join() === 'anyOf' ? (kind.anyOf as Schema[]) : kind;
          })
        : types.map((type) => ofType(type, schema, gone, depth + 1));
    const [only, ...others] = distinct(kinds);
    if (!only) return { ...anything, ...notes };
    // `only` is spread after the notes, because its description may already hold the original one
    // with an addition from `arrayParts` or `objectParts`.
    return others.length > 0 ? { ...notes, anyOf: [only, ...others] } : { ...notes, ...only };
  }

  /** The forms that a record may take, each whole. */
  function formsOf(given: Schema): Schema[] {
    const { anyOf, oneOf, ...own } = whole(given, [])[0];
    // Alternatives within alternatives are laid out flat: `oneOf` of one form and an `anyOf` with
    // another gives two. Forms that contain themselves end when the node limit stops `whole` from
    // following references.
    const forms = recordsIn(anyOf ?? oneOf).flatMap(formsOf);
    return forms.length > 0 ? forms.map((form) => both(own, form)) : [own];
  }

  /** All forms of the arguments in one. */
  return (): Schema => {
    const forms = formsOf(root);
    const fields = new Map<string, unknown[]>();
    // Gathers each property over all forms. If they describe it differently, it becomes an `anyOf`
    // below; equal descriptions count once.
    for (const { properties } of forms)
      for (const [name, one] of Object.entries(isRecord(properties) ? properties : {}))
        fields.set(name, distinct([...(fields.get(name) ?? []), one]));
    const properties = [...fields].map(([name, all]) => [name, all.length > 1 ? { anyOf: all } : all[0]]);
    const [first, ...others] = forms as [Schema, ...Schema[]];
    // A name stays required only if every form requires it, or arguments valid for one form would
    // fail for lack of another's field.
    const required = texts(first.required).filter((name) =>
      others.every((form) => texts(form.required).includes(name)),
    );
    const joined = {
      ...first,
      properties: Object.fromEntries(properties),
      ...(first.required !== undefined && { required }),
    };
    // Arguments are a record, so the top is built as an object whatever the root says, which also
    // leaves no reference or alternative there.
    return { ...pick(root, NOTES), ...ofType('object', joined, [], 0) };
  };
}

/**
 * Finds a result by the schema object itself, without writing it out as text. A schema changed
 * after its first use would still get the old result.
 */
const known = new WeakMap<object, Schema>();
/** By their text, since most agents declare the same tools in objects of their own. */
const alike = new Map<string, Schema>();
const MOST_ALIKE = 1000;

/** A tool's arguments as every provider takes them. What the tool takes is valid by it too. */
export function declaredSchema(schema: object): Schema {
  const same = known.get(schema);
  if (same) return same;
  const text = JSON.stringify(schema);
  const done = alike.get(text) ?? createMending(schema as Schema, ANYTHING)();
  // Emptying the whole map keeps it bounded without tracking age. Results in `known` stay, so only
  // schemas in new objects are mended again.
  if (alike.size === MOST_ALIKE) alike.clear();
  alike.set(text, done);
  known.set(schema, done);
  return done;
}

/** Servers take more than a format allows: dates and times without a zone, for example. */
const { format: _, ...lengths } = LIMITS.string!;
/**
 * Only the limits differ: `SIGNS` was built from the full list, so a schema with nothing but a
 * `format` still counts as a string here.
 */
const CHECKED = { ...LIMITS, string: lengths };

/** The same for checking what a model sends: where anything goes, anything does. */
export const checkedSchema = (schema: object): Schema => createMending(schema as Schema, {}, CHECKED)();
