// What servers answer, read leniently: one odd field must not cost the whole answer.
import type { McpContent, McpResult, McpTool } from '@lumivane/ai/mcp-tools';
import { isRecord, type JsonRecord, recordOf } from '@lumivane/core/formats';
import { isTooDeep } from './entries.ts';

export interface Elicitation {
  server: string;
  message: string;
  meta: JsonRecord;
  /** The schema of the form, whose fields are its properties. */
  schema: JsonRecord;
}

export type ElicitResult = {
  action: 'accept' | 'decline' | 'cancel';
  content?: Record<string, string | number | boolean | string[]>;
};

export class CallFailure extends Error {
  /** Asking the server anew can do no harm. */
  readonly mayRepeat: boolean;

  constructor(message: string, mayRepeat: boolean, cause: unknown) {
    super(message, { cause });
    this.mayRepeat = mayRepeat;
  }
}

/** The most output that may come without a message being complete. */
export const MAX_MESSAGE_BYTES = 32 * 2 ** 20;
const MAX_NAME = 256;

const text = (value: unknown): string => (typeof value === 'string' ? value : '');
const records = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);

/** Providers refuse a whole request in which one tool's arguments are not declared as an object. */
function schemaOf(given: unknown): JsonRecord {
  const { properties, required, ...rest } = recordOf(!isTooDeep(given) && given);
  const fields = Object.entries(recordOf(properties)).map(([name, field]) => [name, recordOf(field)]);
  return {
    ...rest,
    type: 'object',
    properties: Object.fromEntries(fields),
    ...(Array.isArray(required) && { required: [...new Set(required.filter(text))] }),
  };
}

export const toolsOf = (listed: unknown, server: string, key: string): McpTool[] =>
  records(listed)
    .filter(({ name }) => text(name) && text(name).length <= MAX_NAME)
    .map(({ name, description, inputSchema, annotations }) => ({
      server,
      key,
      name: text(name),
      description: text(description),
      inputSchema: schemaOf(inputSchema),
      readOnly: recordOf(annotations).readOnlyHint === true,
    }));

function contentOf(block: JsonRecord): McpContent[] {
  if (block.type === 'image' && text(block.data)) {
    return [{ type: 'image', data: text(block.data), mimeType: text(block.mimeType) || 'image/png' }];
  }
  const resource = recordOf(block.resource);
  const words = new Map([
    ['text', text(block.text)],
    ['resource', text(resource.text) || text(resource.uri)],
    ['resource_link', text(block.uri)],
  ]).get(text(block.type));
  return words ? [{ type: 'text', text: words }] : [];
}

export function resultOf({ content, isError, structuredContent: structured }: JsonRecord): McpResult {
  const blocks = records(content).flatMap(contentOf);
  if (blocks.length === 0 && !isError) blocks.push({ type: 'text', text: 'ok' });
  return { content: blocks, isError: Boolean(isError), structured };
}

export const elicitationOf = (server: string, { message, _meta, requestedSchema }: JsonRecord): Elicitation => ({
  server,
  message: text(message),
  meta: recordOf(_meta),
  schema: recordOf(requestedSchema),
});
