// What model vendors refuse a whole request for, in their own words.
import { Ajv2020 } from 'ajv/dist/2020.js';
import type { WireMessage } from './fake-model.ts';

type Schema = Record<string, unknown>;

interface Tool extends Schema {
  name?: string;
  function?: Tool;
}

const MOST_TOOLS = 128;
const ajv = new Ajv2020({ strict: false, logger: false });
/**
 * Texts of schemas that passed, so that a tool sent again with a later request isn't checked
 * twice. Faulty ones are checked anew.
 */
const accepted = new Set<string>();

const isRecord = (value: unknown): value is Schema =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
/**
 * A missing keyword counts as an empty object, and values such as `additionalProperties: false`
 * are left out. An array gives its indexes as names.
 */
const schemasIn = (value: unknown) => Object.entries<Schema>(Object(value)).filter(([, one]) => isRecord(one));

/** The rules that some vendors have beside the draft's. */
function faultIn(schema: Schema, at: string): string | undefined {
  const { type, anyOf, properties, items, additionalProperties, required = [] } = schema;
  if ('$ref' in schema) return `${at}: references are not supported`;
  if (anyOf && type)
    return `${at}: when using anyOf, type should be defined in anyOf items instead of the parent schema`;
  // Without `anyOf` the type has to be one string, so a list like ['string', 'null'] is refused.
  if (!anyOf && typeof type !== 'string') return `${at}: type is not defined`;
  if (type === 'array' && !isRecord(items)) return `${at}: array schema missing items`;
  const odd = Object.keys(Object(properties)).find((name) => !/^[a-zA-Z0-9_.-]{1,64}$/.test(name));
  if (odd !== undefined) return `${at}: Property keys should match pattern '^[a-zA-Z0-9_.-]{1,64}$'`;
  const stray = (required as string[]).find((name) => !Object.hasOwn(Object(properties), name));
  if (stray !== undefined) return `${at}.required: property ${stray} is not defined`;
  // Places grow with the depth: the second choice of a property `filter` is
  // `parameters.filter.anyOf[1]`.
  const inner = [
    ...schemasIn(properties).map(([name, one]) => [`${at}.${name}`, one] as const),
    ...schemasIn(anyOf).map(([index, one]) => [`${at}.anyOf[${index}]`, one] as const),
    ...schemasIn({ items, additionalProperties }).map(([name, one]) => [`${at}.${name}`, one] as const),
  ];
  for (const [place, one] of inner) {
    const fault = faultIn(one, place);
    if (fault) return fault;
  }
  return undefined;
}

/** Why some vendor refuses a tool's schema, or nothing. */
export function schemaFault(schema: unknown): string | undefined {
  const text = JSON.stringify(schema);
  if (accepted.has(text)) return undefined;
  // Checks what JSON makes of the schema, not the object itself: keys with undefined values are
  // gone by now. A missing schema has no text, becomes null and fails the test for type 'object'.
  const sent = JSON.parse(text ?? 'null');
  const union = ['anyOf', 'oneOf', 'allOf', 'enum', 'not'].find((word) => word in Object(sent));
  // `faultIn` runs only on a schema that the draft accepts, since it takes for granted that
  // `required` is a list of names.
  const fault =
    sent?.type !== 'object' || !isRecord(sent.properties) || union
      ? `schema must have type 'object' and not have '${union ?? 'no properties'}' at the top level`
      : ajv.validateSchema(sent)
        ? faultIn(sent, 'parameters')
        : `JSON schema is invalid. It must match JSON Schema draft 2020-12: ${ajv.errorsText()}`;
  if (!fault) accepted.add(text);
  return fault;
}

function toolFault(tools: Tool[]): string | undefined {
  if (tools.length > MOST_TOOLS) return `Invalid 'tools': array too long. Expected maximum length ${MOST_TOOLS}`;
  const names = new Set<string>();
  // A tool without a function gets an empty name, which the pattern refuses.
  for (const { function: { name = '', parameters } = {} } of tools) {
    if (!/^[\w-]{1,64}$/.test(name)) return `Invalid tool name: ${name}`;
    if (names.has(name)) return `Tool names must be unique: ${name}`;
    names.add(name);
    const fault = schemaFault(parameters);
    if (fault) return `Invalid schema for function '${name}': ${fault}`;
  }
  return undefined;
}

/** Who may speak after whom. */
const ORDERS: [models: RegExp, after: Record<string, string[]>][] = [
  [/mi(?:ni)?stral|codestral/, { user: ['system', 'user', 'assistant'], tool: ['assistant', 'tool'] }],
  [/hunyuan/, { user: ['assistant'], tool: ['assistant', 'tool'], assistant: ['user', 'tool'] }],
];

function orderFault(model: string, messages: WireMessage[]): string | undefined {
  // The first matching pattern decides, and a model that matches none has no rules of order. With
  // 'hunyuan' a user message right after another is refused, while after a system message, which
  // has no entry, any role may follow.
  const after = ORDERS.find(([models]) => models.test(model))?.[1] ?? {};
  // Ids of calls that still wait for an answer. While some are left only tool messages may come;
  // once none are, the next other message fills the set with its own calls.
  let open = new Set<string | undefined>();
  for (const [index, { role, tool_calls: calls = [], tool_call_id: id }] of messages.entries()) {
    const before = messages[index - 1]?.role ?? '';
    if (after[before] && !after[before].includes(role)) return `Unexpected role '${role}' after role '${before}'`;
    if (role === 'tool') {
      // `delete` is true only for an id that is still open, so a second answer to the same call is
      // refused as well.
      if (!open.delete(id)) return `messages[${index}]: role 'tool' must be a response to a preceding 'tool_calls'`;
    } else if (open.size > 0) return `messages[${index}]: tool_call_ids did not have response messages`;
    else open = new Set((calls ?? []).map((call) => call.id));
  }
  return undefined;
}

/** The refusal of a chat completion that some vendor would not take. */
export const refusalOf = (sent: { model: string; messages: WireMessage[]; tools?: object[] }): string | undefined =>
  toolFault((sent.tools ?? []) as Tool[]) ?? orderFault(sent.model, sent.messages);
