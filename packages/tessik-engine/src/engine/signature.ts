import type { TSchema } from 'typebox';

export interface JsonSchema {
  type?: string;
  const?: unknown;
  enum?: unknown[];
  anyOf?: JsonSchema[];
  items?: JsonSchema;
  properties?: Record<string, JsonSchema>;
  required?: string[];
  minimum?: number;
  maximum?: number;
  minItems?: number;
}

/** A schema in the short form in which models read types: a tenth of its JSON. */
export function signatureOf(schema: TSchema | JsonSchema): string {
  const { type, const: value, enum: values, anyOf, items, properties, required = [] } = schema as JsonSchema;
  if (value !== undefined) return JSON.stringify(value);
  if (values) return values.map((one) => JSON.stringify(one)).join('|');
  if (anyOf) return anyOf.map(signatureOf).join('|');
  if (type === 'array') {
    const inner = items ? signatureOf(items) : 'any';
    return items?.anyOf || items?.enum ? `(${inner})[]` : `${inner}[]`;
  }
  if (type === 'object') {
    const fields = Object.entries(properties ?? {}).map(
      ([name, one]) => `${name}${required.includes(name) ? '' : '?'}:${signatureOf(one)}`,
    );
    return `{${fields.join(',')}}`;
  }
  return { integer: 'int', number: 'num', string: 'text', boolean: 'bool', null: 'null' }[type ?? ''] ?? 'any';
}

/** The signatures of many schemas, a line each. Shapes that come up again and again are told once, by name. */
export function signaturesOf(schemas: readonly TSchema[], shapes: Record<string, TSchema>): string {
  const named = Object.entries(shapes).map(([name, shape]) => [name, signatureOf(shape)] as const);
  const short = (text: string, besides?: string) =>
    named.reduce((rest, [name, long]) => (name === besides ? rest : rest.replaceAll(long, name)), text);
  const definitions = named.map(([name, long]) => `${name} = ${short(long, name)}`);
  return [...definitions, ...schemas.map((schema) => short(signatureOf(schema)))].join('\n');
}
