// What servers answer, read leniently: one odd field must not cost the whole answer.
import type { McpContent, McpResult, McpTool } from '@lumivane/ai/mcp-tools';
import { type JsonRecord, recordOf, recordsIn, textOf } from '@lumivane/core/formats';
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
  /** The call may have taken effect. */
  readonly unsure: boolean;

  constructor(message: string, { mayRepeat, unsure }: { mayRepeat: boolean; unsure: boolean }, cause: unknown) {
    super(message, { cause });
    this.mayRepeat = mayRepeat;
    this.unsure = unsure;
  }
}

/** The most output that may come without a message being complete. */
export const MAX_MESSAGE_BYTES = 32 * 2 ** 20;
const MAX_NAME = 256;

/** Providers refuse a whole request in which one tool's arguments are not declared as an object. */
function schemaOf(given: unknown): JsonRecord {
  const { properties, required, ...rest } = recordOf(!isTooDeep(given) && given);
  const fields = Object.entries(recordOf(properties)).map(([name, field]) => [name, recordOf(field)]);
  return {
    ...rest,
    type: 'object',
    properties: Object.fromEntries(fields),
    ...(Array.isArray(required) && { required: [...new Set(required.filter(textOf))] }),
  };
}

export const toolsOf = (listed: unknown, server: string, key: string): McpTool[] =>
  recordsIn(listed)
    .filter(({ name }) => textOf(name) && textOf(name).length <= MAX_NAME)
    .map(({ name, description, inputSchema, annotations }) => ({
      server,
      key,
      name: textOf(name),
      description: textOf(description),
      inputSchema: schemaOf(inputSchema),
      readOnly: recordOf(annotations).readOnlyHint === true,
    }));

function contentOf(block: JsonRecord): McpContent[] {
  if (block.type === 'image' && textOf(block.data)) {
    return [{ type: 'image', data: textOf(block.data), mimeType: textOf(block.mimeType) || 'image/png' }];
  }
  const resource = recordOf(block.resource);
  const words = new Map([
    ['text', textOf(block.text)],
    ['resource', textOf(resource.text) || textOf(resource.uri)],
    ['resource_link', textOf(block.uri)],
  ]).get(textOf(block.type));
  return words ? [{ type: 'text', text: words }] : [];
}

export function resultOf({ content, isError, structuredContent: structured }: JsonRecord): McpResult {
  const blocks = recordsIn(content).flatMap(contentOf);
  if (blocks.length === 0 && !isError) blocks.push({ type: 'text', text: 'ok' });
  return { content: blocks, isError: Boolean(isError), structured };
}

export const elicitationOf = (server: string, { message, _meta, requestedSchema }: JsonRecord): Elicitation => ({
  server,
  message: textOf(message),
  meta: recordOf(_meta),
  schema: recordOf(requestedSchema),
});
