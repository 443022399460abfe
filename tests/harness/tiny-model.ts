/** What the model says when its last message, be it a person's or a tool's, holds the words. */
export type Saying = [words: string, reply: string];

export const toolCall = (name: string, args: object): string =>
  `<tool_call>\n${JSON.stringify({ name, arguments: args })}\n</tool_call>`;

const [UINT, FLOAT, BOOL, TEXT, LIST, INT] = [4, 6, 7, 8, 9, 5];
const [PLAIN, CONTROL, OWN_WORD, BYTE] = [1, 3, 4, 6];
/**
 * The template ends a prompt with this marker and `chain` makes it the first word of the reply
 * with the same number, so both must number the replies alike.
 */
const START = (reply: number) => `<|reply ${reply}|>`;

const number = (value: number) => Buffer.from(new Uint32Array([value]).buffer);
const long = (value: number) => Buffer.from(new BigUint64Array([BigInt(value)]).buffer);
const floats = (values: ArrayLike<number>) => Buffer.from(new Float32Array(values).buffer);
const text = (value: string) => Buffer.concat([long(Buffer.byteLength(value)), Buffer.from(value)]);
const list = (type: number, items: Buffer[]) => Buffer.concat([number(type), long(items.length), ...items]);

/** Cuts the replies into words so that each word has one successor only, whatever reply it stands in. */
function chain(replies: string[]): Map<string, string> {
  let next = new Map<string, string>();
  for (const [at, reply] of replies.entries()) {
    // The server wants none that is just the beginning of a call.
    for (let size = 13; ; size++) {
      // With the `u` flag the pieces count code points, so no surrogate pair is cut in two. An
      // empty reply goes from its marker straight to the end token.
      const words = [START(at), ...(reply.match(new RegExp(`[^]{1,${size}}`, 'gu')) ?? []), '</s>'];
      const longer = new Map(next);
      // Tries the cut on a copy, so a clash leaves `next` as it was. `slice(1)` shifts the
      // positions by one, which makes `words[n]` the word before `word`. If an earlier reply has
      // 'a' followed by 'b' and this one needs 'a' followed by 'c', the next size is tried.
      const fits = words.slice(1).every((word, n) => {
        const before = words[n]!;
        const free = (longer.get(before) ?? word) === word;
        longer.set(before, word);
        return free;
      });
      if (fits) {
        next = longer;
        break;
      }
      // Beyond the reply's length it is a single word already, so larger sizes would cut it no
      // differently and the loop would not end.
      if (size > reply.length) throw new Error(`Two replies can't be told apart: ${reply}`);
    }
  }
  return next;
}

/** Tools and calls are written as by many models, so that the server finds out by itself how this one calls them. */
const template = (sayings: Saying[]) => `{%- for tool in tools or [] %}<|tool|>{{ tool | tojson }}
{% endfor %}
{%- for message in messages %}<|{{ message.role }}|>{{ message.content or '' }}
{%- for call in message.tool_calls or [] %}<tool_call>
{"name": "{{ call.function.name }}", "arguments": {{ call.function.arguments | tojson }}}
</tool_call>{% endfor %}<|end|>
{% endfor %}
{%- if add_generation_prompt %}<|assistant|>{% set last = messages[-1].content | string %}
{%- ${sayings.map(([words], at) => `if ${JSON.stringify(words)} in last %}${START(at)}{% el`).join('')}se %}${START(sayings.length)}{% endif %}{% endif %}`;

/**
 * A GGUF model for llama.cpp whose weights were computed by hand: each word of its replies is followed by the next one.
 * It is of a kind that reads long prompts in linear time.
 */
export function tinyModel(sayings: Saying[], { otherwise = 'Tiny', context = 262_144 } = {}): Buffer {
  // The fallback goes last to get the number `sayings.length`, which the template's final branch
  // uses.
  const next = chain([...sayings.map(([, reply]) => reply), otherwise]);
  const states = [...next.keys()];
  const bytes = Array.from({ length: 256 }, (_, byte) => `<0x${byte.toString(16).toUpperCase().padStart(2, '0')}>`);
  // The order gives the token ids: 0 and 1 are what the facts below name as the unknown and the
  // end token.
  const vocabulary = new Map<string, number>([
    ['<unk>', CONTROL],
    ['</s>', CONTROL],
    ...bytes.map((byte): [string, number] => [byte, BYTE]),
    ['▁', PLAIN],
    ...states.map((word): [string, number] => [word, word.startsWith('<|reply') ? CONTROL : OWN_WORD]),
  ]);
  const words = [...vocabulary.keys()];
  // Tensor sizes are multiples of this width, so at 4 bytes a float they are multiples of 32 bytes
  // too, and the tensors can follow each other without padding. 40 states give a width of 64.
  const width = Math.ceil(states.length / 32) * 32;
  const inner = 2 * width;

  /** A row per word, with a one in the column of each state that is meant. */
  const rows = (of: (word: string) => string[], weight: number) => {
    const table = new Float32Array(words.length * width);
    for (const [row, word] of words.entries())
      for (const state of of(word)) table[row * width + states.indexOf(state)] = weight;
    return table;
  };
  // Turns `next` round. A word may follow several others, as the end token does when replies end
  // differently, so its output row can hold several weights.
  const before = Map.groupBy(states, (state) => next.get(state)!);
  const zeros = (...size: number[]) => new Float32Array(size.reduce((a, b) => a * b));
  // The block's ssm weights are all zero, so it adds nothing and the embedding passes by it
  // unchanged. That is a single one in the word's own column. Normalising makes it about the root
  // of the width, 8 for a width of 64, and the 20 in the follower's output row turns this into a
  // score of about 160, while words that don't follow get 0.
  const tensors: [string, number[], Float32Array][] = [
    ['token_embd.weight', [width, words.length], rows((word) => (next.has(word) ? [word] : []), 1)],
    ['output_norm.weight', [width], zeros(width).fill(1)],
    ['output.weight', [width, words.length], rows((word) => before.get(word) ?? [], 20)],
    ['blk.0.attn_norm.weight', [width], zeros(width).fill(1)],
    ...(
      [
        ['ssm_in.weight', [width, 2 * inner]],
        ['ssm_conv1d.weight', [4, inner]],
        ['ssm_conv1d.bias', [inner]],
        ['ssm_x.weight', [inner, 1 + 2 * 16]],
        ['ssm_dt.weight', [1, inner]],
        ['ssm_dt.bias', [inner]],
        ['ssm_a', [16, inner]],
        ['ssm_d', [inner]],
        ['ssm_out.weight', [inner, width]],
      ] as [string, number[]][]
    ).map(([name, size]): [string, number[], Float32Array] => [`blk.0.${name}`, size, zeros(...size)]),
  ];

  const facts: [string, number, Buffer][] = [
    ['general.architecture', TEXT, text('mamba')],
    ['mamba.context_length', UINT, number(context)],
    ['mamba.embedding_length', UINT, number(width)],
    ['mamba.block_count', UINT, number(1)],
    ['mamba.feed_forward_length', UINT, number(0)],
    ['mamba.attention.head_count', UINT, number(0)],
    ['mamba.attention.layer_norm_rms_epsilon', FLOAT, floats([1e-5])],
    ['mamba.ssm.conv_kernel', UINT, number(4)],
    ['mamba.ssm.inner_size', UINT, number(inner)],
    ['mamba.ssm.state_size', UINT, number(16)],
    ['mamba.ssm.time_step_rank', UINT, number(1)],
    ['tokenizer.ggml.model', TEXT, text('llama')],
    ['tokenizer.ggml.tokens', LIST, list(TEXT, words.map(text))],
    [
      'tokenizer.ggml.scores',
      LIST,
      list(
        FLOAT,
        words.map(() => floats([0])),
      ),
    ],
    ['tokenizer.ggml.token_type', LIST, list(INT, [...vocabulary.values()].map(number))],
    ['tokenizer.ggml.unknown_token_id', UINT, number(0)],
    ['tokenizer.ggml.eos_token_id', UINT, number(1)],
    ['tokenizer.ggml.add_bos_token', BOOL, Buffer.from([0])],
    ['tokenizer.ggml.add_space_prefix', BOOL, Buffer.from([0])],
    ['tokenizer.chat_template', TEXT, text(template(sayings))],
  ];
  const header: Buffer[] = [Buffer.from('GGUF'), number(3), long(tensors.length), long(facts.length)];
  for (const [name, type, value] of facts) header.push(text(name), number(type), value);
  let at = 0;
  for (const [name, size, values] of tensors) {
    // Sizes start with the fastest-running dimension, so [width, words] fits a table stored word
    // by word. The offset counts from the start of the tensor data, not of the file.
    header.push(text(name), number(size.length), ...size.map(long), number(0), long(at));
    at += values.byteLength;
  }
  const described = Buffer.concat(header);
  // Fills up to the next multiple of 32, where the tensor data has to begin: 100 bytes get 28
  // more, 96 get none.
  const gap = Buffer.alloc(-described.length & 31);
  return Buffer.concat([described, gap, ...tensors.map(([, , values]) => floats(values))]);
}
