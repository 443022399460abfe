// The fake model's third wire format: Responses, which Codex speaks.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ModelRequest, Piece, Wire, WireMessage } from './fake-model.ts';

type Content = string | { type: string; text?: string; image_url?: string }[];

interface Item {
  type?: string;
  role?: string;
  content?: Content;
  call_id?: string;
  name?: string;
  arguments?: string;
  input?: string;
  output?: Content;
  tools?: Item[];
}

/**
 * A string stays a string. In a list, an image's plain URL is wrapped in an object, as chat
 * completions have it.
 */
const partsOf = (content: Content = ''): WireMessage['content'] =>
  typeof content === 'string'
    ? content
    : content.map(({ text, image_url: url }) =>
        url ? { type: 'image_url', image_url: { url } } : { type: 'text', text },
      );

/**
 * Goes by the end of the type, so that function calls and custom tool calls take the same path, as
 * do their outputs. An item without a type is a message; one of another type, such as reasoning,
 * is left out.
 */
function messageOf({ type = 'message', role = '', call_id: id = '', name = '', ...item }: Item): WireMessage[] {
  if (type === 'message') return [{ role, content: partsOf(item.content) }];
  if (type.endsWith('_call_output')) return [{ role: 'tool', tool_call_id: id, content: partsOf(item.output) }];
  // A function call brings `arguments`, a custom tool call `input`.
  const call = { id, function: { name, arguments: item.arguments ?? item.input ?? '' } };
  return type.endsWith('_call') ? [{ role: 'assistant', content: null, tool_calls: [call] }] : [];
}

/**
 * Flattens groups: a tool `read` in a group `files` is listed as `files.read`, the form that
 * `itemOf` splits again. A tool without a name goes by its type.
 */
const toolsOf = (tools: Item[] = [], prefix = ''): { function: { name: string } }[] =>
  tools.flatMap(({ type, name = type, tools: inner }) =>
    inner ? toolsOf(inner, `${name}.`) : { function: { name: prefix + name } },
  );

/** So that a test reads every request alike. */
function asChatCompletion(sent: Record<string, unknown>): ModelRequest['body'] {
  const { instructions = '', input, tools } = sent as { instructions?: string; input: Item[]; tools?: Item[] };
  // Tools may be declared in the request itself or by items of its input, so both are gathered.
  // The instructions become the first system message.
  return {
    ...sent,
    model: String(sent.model),
    messages: [{ role: 'system', content: instructions }, ...input.flatMap(messageOf)],
    tools: toolsOf([...(tools ?? []), ...input.flatMap((item) => item.tools ?? [])]),
  };
}

const event = (type: string, fields?: object) => `data: ${JSON.stringify({ type: `response.${type}`, ...fields })}\n\n`;

/**
 * Shared by responses and their items, so a number is not used twice: `resp_1` may be followed by
 * `rs_2` and `msg_3`.
 */
let count = 0;

/** A tool of a group is named `group.tool`. A patch is no JSON: give it as text. */
function itemOf(piece: Piece, id: string, text: string): object {
  if (piece.type === 'text')
    return { type: 'message', id, role: 'assistant', content: text ? [{ type: 'output_text', text }] : [] };
  if (piece.type === 'thinking')
    return { type: 'reasoning', id, summary: text ? [{ type: 'summary_text', text }] : [] };
  // Reversed so that the tool's name comes first with or without a group. Without one, `namespace`
  // is undefined and JSON leaves it out.
  const [name, namespace] = piece.name.split('.').reverse();
  if (name === 'apply_patch') return { type: 'custom_tool_call', call_id: piece.id, name, input: text };
  return { type: 'function_call', call_id: piece.id, name, namespace, arguments: text };
}

export const responsesWire: Wire = {
  read: asChatCompletion,
  overflow: { status: 400, code: 'context_length_exceeded', message: 'Your input exceeds the context window.' },
  error: ({ message, code }) => ({ error: { message, code } }),
  // Only an exceeded context is told inside a stream with status 200. For other errors this
  // returns undefined, and `send` answers with their HTTP status.
  refusal: ({ code, message }) =>
    code === 'context_length_exceeded' ? event('failed', { response: { error: { code, message } } }) : undefined,
  stream(_model, { input, output, cached }) {
    const id = `resp_${++count}`;
    // The item in progress. Its text is gathered because the closing event repeats the item in
    // full.
    let open: { piece: Piece; id: string; text: string } | undefined;
    const close = () => (open ? event('output_item.done', { item: itemOf(open.piece, open.id, open.text) }) : '');
    // Cached tokens are part of the input here, unlike in `Reply`: input 10, cached 90 and output
    // 5 give 100 input tokens and a total of 105.
    const usage = {
      ...{ input_tokens: input + cached, input_tokens_details: { cached_tokens: cached } },
      ...{ output_tokens: output, total_tokens: input + cached + output },
    };
    return {
      start: event('created', { response: { id } }),
      piece(piece) {
        let opening = '';
        // Adjacent texts share an item, but each call needs its own, and two calls in a row have
        // the same type; `isFirst` separates them.
        if (open?.piece.type !== piece.type || (piece.type === 'call' && piece.isFirst)) {
          opening = close();
          open = { piece, id: `${piece.type === 'text' ? 'msg' : 'rs'}_${++count}`, text: '' };
          if (piece.type !== 'call') opening += event('output_item.added', { item: itemOf(piece, open.id, '') });
        }
        open.text += piece.text;
        // A call is not streamed: its pieces only add to the text, and it goes out whole once the
        // next item opens or the reply ends. A reply cut off before that never shows the call.
        if (piece.type === 'call') return opening;
        const type = piece.type === 'text' ? 'output_text.delta' : 'reasoning_summary_text.delta';
        return opening + event(type, { delta: piece.text, summary_index: 0 });
      },
      end: () => close() + event('completed', { response: { id, usage } }),
    };
  },
};

/** Points the Codex of this home at the model, and at nothing else. `more` is added to its configuration. */
export function connectCodex({ url }: { url: string }, home: string, more = ''): void {
  mkdirSync(join(home, '.codex'), { recursive: true });
  // Replaces any earlier configuration. Retries are off because a repeated request would use up
  // the next queued reply. `more` lands after `[features]`, so a bare key in it belongs to that
  // table unless a header precedes it.
  writeFileSync(
    join(home, '.codex', 'config.toml'),
    `model_provider = "fake"
check_for_update_on_startup = false
[model_providers.fake]
name = "fake"
base_url = "${url}"
wire_api = "responses"
request_max_retries = 0
stream_max_retries = 0
[analytics]
enabled = false
[features]
plugins = false
${more}`,
  );
}
