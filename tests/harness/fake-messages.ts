// The fake model's second wire format: Messages, which Claude Code speaks.
import type { ModelRequest, Piece, Reply, Wire, WireMessage } from './fake-model.ts';

interface Block {
  type: string;
  text?: string;
  id?: string;
  name?: string;
  input?: object;
  tool_use_id?: string;
  content?: Content;
  source?: { media_type: string; data: string };
}
type Content = string | Block[];

/**
 * A plain string counts as one text block and missing content as none, so callers deal with lists
 * only.
 */
const blocksOf = (content: Content = []): Block[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : content;

/**
 * Text and images survive, an image as a data URL. Other blocks yield nothing here; `messagesOf`
 * collects the tool blocks separately.
 */
const partsOf = (content?: Content) =>
  blocksOf(content).flatMap(({ type, text, source }): Extract<WireMessage['content'], unknown[]> => {
    if (source) return [{ type: 'image_url', image_url: { url: `data:${source.media_type};base64,${source.data}` } }];
    return type === 'text' ? [{ type, text }] : [];
  });

/**
 * One message may become several. Each tool result turns into a `tool` message of its own, ahead
 * of the rest, so a message with two results and a text yields three, the text last.
 */
function messagesOf({ role, content }: { role: string; content: Content }): WireMessage[] {
  const ofType = (wanted: string) => blocksOf(content).filter(({ type }) => type === wanted);
  const results = ofType('tool_result').map((block) => ({
    role: 'tool',
    tool_call_id: block.tool_use_id,
    content: partsOf(block.content),
  }));
  const calls = ofType('tool_use').map(({ id = '', name = '', input }) => ({
    id,
    function: { name, arguments: JSON.stringify(input) },
  }));
  const own = { role, content: partsOf(content), ...(calls.length > 0 && { tool_calls: calls }) };
  // A message of nothing but tool results adds no empty message, which would otherwise come last
  // and hide the result from a test that reads `last`.
  return own.content.length + calls.length > 0 ? [...results, own] : results;
}

/** So that a test reads every request alike. */
function asChatCompletion(sent: Record<string, unknown>): ModelRequest['body'] {
  const { system, messages, tools } = sent as {
    system?: Content;
    messages: { role: string; content: Content }[];
    tools?: { name: string }[];
  };
  // Claude Code appends system messages, which would stand where a test looks for the last words.
  const systemFirst = messages.toSorted((a, b) => Number(b.role === 'system') - Number(a.role === 'system'));
  // The spread comes first so that the translated fields replace the sent ones, while the others
  // stay readable to a test.
  return {
    ...sent,
    model: String(sent.model),
    messages: [{ role: 'system', content: partsOf(system) }, ...systemFirst.flatMap(messagesOf)],
    tools: tools?.map((tool) => ({ function: tool })),
  };
}

const ERROR_TYPES: Record<number, string> = {
  401: 'authentication_error',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};

const STOP_REASONS = { stop: 'end_turn', length: 'max_tokens', tool_calls: 'tool_use', content_filter: 'refusal' };

const event = (type: string, fields?: object) => `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;

/**
 * Returns the empty block that announces a piece, and the delta that carries its text. `stream`
 * sends the former only when a block opens.
 */
function contentOf(piece: Piece): [block: object, delta: object] {
  if (piece.type === 'text')
    return [
      { type: 'text', text: '' },
      { type: 'text_delta', text: piece.text },
    ];
  if (piece.type === 'thinking')
    return [
      { type: 'thinking', thinking: '', signature: 'made-up' },
      { type: 'thinking_delta', thinking: piece.text },
    ];
  return [
    { type: 'tool_use', id: piece.id, name: piece.name, input: {} },
    { type: 'input_json_delta', partial_json: piece.text },
  ];
}

let messageCount = 0;

export const messagesWire: Wire = {
  read: asChatCompletion,
  overflow: { status: 400, message: 'prompt is too long: 290000 tokens > 200000 maximum' },
  // A status without an entry in the table falls back on its range: 400 becomes
  // `invalid_request_error`, 500 `api_error`.
  error: ({ status, message }: NonNullable<Reply['error']>) => ({
    type: 'error',
    error: { type: ERROR_TYPES[status] ?? (status < 500 ? 'invalid_request_error' : 'api_error'), message },
  }),
  stream(model, { input, output, cached }) {
    // The index starts at -1 so that the first block gets 0. `open` is the key of the block in
    // progress.
    let [index, open] = [-1, ''];
    const closeBlock = () => (open ? event('content_block_stop', { index }) : '');
    // The output count is provisional here; `end` sends the real one.
    const usage = { input_tokens: input, cache_read_input_tokens: cached, output_tokens: 1 };
    return {
      start: event('message_start', {
        message: { id: `msg_${++messageCount}`, type: 'message', role: 'assistant', model, content: [], usage },
      }),
      piece(piece) {
        const [content_block, delta] = contentOf(piece);
        // Calls are told apart by id, so two in a row with different ids get a block each, while
        // adjacent texts share one.
        const key = piece.type === 'call' ? piece.id : piece.type;
        // `closeBlock` has to run before `++index`: on the way from block 0 to block 1, the stop
        // event must still carry 0.
        const opening =
          key === open ? '' : closeBlock() + event('content_block_start', { index: ++index, content_block });
        open = key;
        return opening + event('content_block_delta', { index, delta });
      },
      end: (finish) =>
        closeBlock() +
        event('message_delta', { delta: { stop_reason: STOP_REASONS[finish] }, usage: { output_tokens: output } }) +
        event('message_stop'),
    };
  },
};
