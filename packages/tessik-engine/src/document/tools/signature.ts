/*
 * Renders a JSON schema as a short type text by walking it recursively, with the first matching
 * keyword deciding the form.
 */
import type { TSchema } from 'typebox';

interface JsonSchema {
  type?: string;
  const?: unknown;
  enum?: unknown[];
  anyOf?: JsonSchema[];
  items?: JsonSchema;
  properties?: Record<string, JsonSchema>;
  required?: string[];
}

/** A schema in the short form in which models read types: a tenth of its JSON. */
export function signatureOf(schema: TSchema | JsonSchema): string {
  const { type, const: value, enum: values, anyOf, items, properties, required = [] } = schema as JsonSchema;
  if (value !== undefined) return JSON.stringify(value);
  if (values) return values.map((one) => JSON.stringify(one)).join('|');
  if (anyOf) return anyOf.map(signatureOf).join('|');
  if (type === 'array') {
    const inner = items ? signatureOf(items) : '';
    // An array of int or text becomes `(int|text)[]`. Objects need no brackets, since their braces
    // already enclose any bar inside.
    return inner.includes('|') && !inner.startsWith('{') ? `(${inner})[]` : `${inner}[]`;
  }
  if (type === 'object') {
    const fields = Object.entries(properties ?? {}).map(
      ([name, one]) => `${name}${required.includes(name) ? '' : '?'}:${signatureOf(one)}`,
    );
    return `{${fields.join(',')}}`;
  }
  // A missing or unlisted type reads as `any`.
  return { integer: 'int', number: 'num', string: 'text', boolean: 'bool', null: 'null' }[type ?? ''] ?? 'any';
}
