export { checkedSchema, declaredSchema } from './declared.ts';

/*
 * Pieces of the JSON Schema of a tool's arguments, in the plain form that every provider takes.
 */
export const text = (description: string) => ({ type: 'string', description });
export const number = (description: string) => ({ type: 'number', description });
export const flag = (description: string) => ({ type: 'boolean', description });
export const choice = (values: readonly string[], description: string) => ({ ...text(description), enum: values });
export const list = (items: object, description: string) => ({ type: 'array', items, description });
export const texts = (description: string) => list({ type: 'string' }, description);

/** A tool's arguments, or a record among them. */
export const parameters = (required: Record<string, object>, optional: Record<string, object> = {}) => ({
  type: 'object',
  properties: { ...required, ...optional },
  required: Object.keys(required),
});
