/*
 * Turns a schema into a function that lets fitting arguments pass silently and throws a refusal
 * for others, worded in Chinese and English. The compiled validator alone decides; only after it
 * has said no does `faultIn` walk down schema and value together to the innermost part that
 * doesn't fit.
 */
import { isRecord } from '@lumivane/core/formats';
import { REFUSALS } from '@lumivane/core/music';
import type { TSchema } from 'typebox';
import { Compile, type Validator } from 'typebox/compile';
import { Check } from 'typebox/value';
import { refusal } from './refusal.ts';
import { type JsonSchema, signatureOf } from './signature.ts';

interface Fault {
  place: string;
  zh: string;
  en: string;
}

/** The member of a union that a value means, known by its fixed fields, such as `type` or `op`. */
function meant(members: readonly JsonSchema[], value: unknown): JsonSchema | undefined {
  const fits = members.filter(({ type, properties }) => {
    // A plain value is told apart only from objects, null and arrays: 5 against string or null
    // means the string, but against string or number it fits both and none is chosen.
    if (!isRecord(value)) return type !== 'object' && type !== 'null' && Array.isArray(value) === (type === 'array');
    const fixed = Object.entries(properties ?? {}).filter(([, one]) => one.const !== undefined);
    return type === 'object' && fixed.every(([name, one]) => value[name] === one.const);
  });
  return fits.length === 1 ? fits[0] : undefined;
}

function wanted(place: string, schema: JsonSchema): Fault {
  const { minimum, maximum, minItems } = schema;
  // An open end stays empty, so a minimum of 1 alone reads " 1.."; a limit of 0 is still shown.
  const range = minimum === undefined && maximum === undefined ? '' : ` ${minimum ?? ''}..${maximum ?? ''}`;
  const least = minItems ? ` (${minItems}+)` : '';
  const what = signatureOf(schema) + range + least;
  return { place, zh: `应该是 ${what}`, en: `must be ${what}` };
}

/** The first thing that doesn't fit, told at its own place rather than at the whole that holds it. */
function faultIn(schema: JsonSchema, value: unknown, place: string): Fault {
  const member = schema.anyOf && meant(schema.anyOf, value);
  if (member) return faultIn(member, value, place);
  const { properties = {}, required = [], items } = schema;
  if (items && Array.isArray(value)) {
    const index = value.findIndex((one) => !Check(items as TSchema, one));
    if (index >= 0) return faultIn(items, value[index], `${place}[${index}]`);
  }
  if (schema.type === 'object' && isRecord(value)) {
    const missing = required.find((name) => value[name] === undefined);
    if (missing !== undefined) return wanted(`${place}.${missing}`, properties[missing]);
    // Unknown names must be ruled out before the values are checked, as the lookup below would
    // find no schema for them.
    const unknown = Object.keys(value).find((name) => !Object.hasOwn(properties, name));
    if (unknown !== undefined) {
      const known = Object.keys(properties).join(', ');
      return { place: `${place}.${unknown}`, zh: `没有这个参数；有：${known}`, en: `is unknown; there are: ${known}` };
    }
    const wrong = Object.keys(value).find((name) => !Check(properties[name] as TSchema, value[name]));
    if (wrong !== undefined) return faultIn(properties[wrong], value[wrong], `${place}.${wrong}`);
  }
  return wanted(place, schema);
}

/** A function that refuses what doesn't fit the schema, and names the place. */
export function checkerOf(name: string, schema: TSchema): (value: unknown) => void {
  let validator: Validator | undefined;
  return (value) => {
    // Compiled at the first call and kept for later ones.
    validator ??= Compile(schema);
    if (validator.Check(value)) return;
    const { place, zh, en } = faultIn(schema as JsonSchema, value, name);
    throw refusal(REFUSALS.badRequest, `参数不对：${place} ${zh}`, `Wrong argument: ${place} ${en}`);
  };
}
