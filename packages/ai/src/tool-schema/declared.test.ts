/*
 * Feeds tool schemas in many dialects through `declaredSchema` and `checkedSchema` and checks what
 * comes out. A table pairs each schema with arguments that its tool takes; one parameterised test
 * runs over it, asking that the declared form has no fault, stays the same when declared again,
 * and still accepts those arguments. Two more tests look closer: one at the exact shape of tuples
 * and of alternatives at the top, the other at the size of the result when references multiply.
 */
import Ajv from 'ajv';
import { expect, it } from 'vitest';
import { schemaFault } from '../../../../tests/harness/vendor-rules.ts';
import { checkedSchema, declaredSchema } from './index.ts';

type Fields = Record<string, unknown>;
/**
 * `rest` is spread last, so it adds words such as `required` beside the properties.
 */
const fields = (properties: Fields, rest: Fields = {}) => ({ type: 'object', properties, ...rest });
const text = { type: 'string' };
const number = { type: 'number' };

/** As various libraries write them, each with arguments that the tool takes. */
const schemas: Record<string, [schema: Fields, ...taken: Fields[]]> = {
  'a pair as a list': [
    fields({ at: { type: 'array', items: [number, number], additionalItems: false, minItems: 2 } }),
    { at: [1, 2] },
  ],
  'a pair of two kinds': [
    fields({ at: { type: 'array', prefixItems: [text, number], items: false } }),
    { at: ['a', 1] },
  ],
  'an open pair': [fields({ at: { type: 'array', items: [text], additionalItems: number } }), { at: ['a', 1, 2] }],
  'values without a type': [
    fields({
      a: { enum: ['x', 'y'] },
      b: { anyOf: [{ enum: [1, 2] }, { const: 'all' }] },
      c: { enum: ['x', 1, null] },
    }),
    { a: 'x', b: 1, c: null },
    { b: 'all', c: 1 },
  ],
  'a type beside alternatives': [
    fields({ a: { type: 'string', anyOf: [{ enum: ['x'] }, { pattern: '^y' }] } }),
    { a: 'x' },
    { a: 'yes' },
  ],
  'conditions as alternatives': [
    fields({ a: fields({ q: text, id: text }, { anyOf: [{ required: ['q'] }, { required: ['id'] }] }) }),
    { a: { id: '1' } },
  ],
  'several types': [
    fields({ a: { type: ['string', 'null'], minLength: 1 }, b: { type: ['array', 'integer'] } }),
    { a: null, b: [1] },
  ],
  'no types at all': [
    fields({ a: {}, b: true, c: { description: 'Any' }, d: { items: {} } }),
    { a: [[1]], b: {}, c: 'x', d: [1, 'a'] },
  ],
  'definitions that contain themselves': [
    {
      $schema: 'http://json-schema.org/draft-07/schema#',
      $ref: '#/definitions/Node',
      definitions: {
        Node: fields(
          { name: text, parts: { type: 'array', items: { $ref: '#/definitions/Node' } } },
          { required: ['name'] },
        ),
      },
    },
    { name: 'a', parts: [{ name: 'b', parts: [{ name: 'c' }] }] },
  ],
  'an enumeration by reference': [
    {
      ...fields({ a: { allOf: [{ $ref: '#/$defs/Color~1s' }], default: 'red' } }),
      $defs: { 'Color/s': { enum: ['red'] } },
    },
    { a: 'red' },
  ],
  'references into nothing': [fields({ a: { $ref: '#/nowhere' }, b: { $ref: 'other.json' }, c: { $ref: '#anchor' } })],
  'forms at the top': [
    {
      oneOf: [
        fields({ do: { const: 'add' }, n: number }, { required: ['do', 'n'] }),
        { anyOf: [fields({ do: { const: 'clear' } }, { required: ['do'] })] },
      ],
    },
    { do: 'add', n: 1 },
    { do: 'clear' },
  ],
  'limits of older drafts': [
    fields({ n: { type: 'number', minimum: 0, exclusiveMinimum: true }, old: { type: 'string', required: true } }),
  ],
  'names that no provider takes': [
    fields(
      { $filter: text, 名字: text, id: text },
      { required: ['$filter', 'id', 'gone'], additionalProperties: false },
    ),
    { $filter: 'x', 名字: 'y', id: 'z' },
  ],
  maps: [
    fields({
      a: { type: 'object', patternProperties: { '^x': { enum: [1] } }, additionalProperties: false },
      b: { type: 'object', additionalProperties: {} },
    }),
    { a: { x1: 1 }, b: { any: [1] } },
  ],
  nonsense: [
    fields(
      {
        a: { type: 'any' },
        b: { type: 'string', pattern: '(?P<y>a)', minLength: '1', enum: [] },
        c: null,
        d: { type: 'array', items: 3 },
      },
      { required: 'a' },
    ),
  ],
  nothing: [{}, { a: 1 }],
};

// An entry without sample arguments, such as the references into nothing, is still held to the
// first two expectations; only the validation has nothing to run on.
it.each(Object.entries(schemas))('declares %s in a form that every provider takes', (_, [schema, ...taken]) => {
  const declared = declaredSchema(schema);
  expect(schemaFault(declared)).toBeUndefined();
  // The form must be a fixed point: mending it a second time may not add, drop or reorder list
  // entries. The clone is a new object, so the lookup by identity can't answer for it.
  expect(declaredSchema(structuredClone(declared))).toEqual(declared);
  // In strict mode Ajv throws on keywords it doesn't know, and here only the verdict on the
  // arguments matters.
  const ajv = new Ajv({ strict: false });
  // Success gives `true`; on failure the error text takes its place, so the report shows why the
  // arguments were refused and not just `false`.
  for (const form of [declared, checkedSchema(schema)])
    for (const args of taken) expect(ajv.validate(form, args) || ajv.errorsText()).toBe(true);
});

it('tells of each place what belongs there', () => {
  const [pair, kinds] = ['a pair as a list', 'a pair of two kinds'].map((name) => declaredSchema(schemas[name]![0]));
  // Both places take a number, so they merge into one `items`. `maxItems: 2` comes from
  // `additionalItems: false` and the two places, while `minItems` is carried over.
  expect(pair).toEqual(fields({ at: { type: 'array', items: number, minItems: 2, maxItems: 2 } }));
  // With two kinds, `items` can only say that either may occur, so the order has to be told in the
  // description.
  expect(JSON.stringify(kinds)).toContain('In this order');
  // `do` differs between the forms and becomes a choice, its type read from the constants; `n`
  // occurs in one form and is taken as it is. Required is only what every form asks for: `do` and
  // `n` against `do` leaves `do`.
  const { properties, required } = declaredSchema(schemas['forms at the top']![0]);
  expect({ properties, required }).toEqual({
    properties: {
      do: {
        anyOf: [
          { type: 'string', const: 'add' },
          { type: 'string', const: 'clear' },
        ],
      },
      n: number,
    },
    required: ['do'],
  });
});

it('comes to an end with definitions that multiply', () => {
  // Each definition refers to the next one five times, so following all of them would give about 5
  // to the power of 60 places. The last one points to number 60, which doesn't exist, as the keys
  // end at 59.
  const $defs = Object.fromEntries(
    Array.from({ length: 60 }, (_, n) => {
      const next = { $ref: `#/$defs/${n + 1}` };
      return [n, fields({ a: next, b: { allOf: [next, next] }, c: { anyOf: [next, next, text] } })];
    }),
  );
  const declared = declaredSchema({ ...fields({ all: { $ref: '#/$defs/0' } }), $defs });
  expect(schemaFault(declared)).toBeUndefined();
  // A generous bound: it is there to catch growth without limit, not to fix the exact size.
  expect(JSON.stringify(declared).length).toBeLessThan(300_000);
});
