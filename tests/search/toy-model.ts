/*
 * Builds two small GGUF files in memory, a text model and an image projector, and serves them from
 * a fake hub. `typed` and `gguf` write the format; `textModel` and `projector` choose the weights
 * by hand. Both give a topic the same axis, its row in `TOPICS`, which makes texts and pictures
 * comparable. `serveToyModel` adds the sizes and checksums by which a download is checked.
 */
import { createHash } from 'node:crypto';
import { startFakeHub } from '../harness/fake-hub.ts';

/** Words of one row mean the same to the toy model. A red picture means the first row, a blue one the second. */
const TOPICS = [
  ['cat', 'kitten', '猫'],
  ['car', 'automobile', '车'],
  ['tea', '茶'],
];
/**
 * Must be at least the number of topics, as each one takes an axis; the other axes carry no topic.
 */
const WIDTH = 32;

const u32 = (value: number) => Buffer.from(new Uint32Array([value]).buffer);
const u64 = (value: number) => Buffer.from(new BigUint64Array([BigInt(value)]).buffer);
const f32 = (values: ArrayLike<number>) => Buffer.from(Float32Array.from(values).buffer);
/**
 * The length counts bytes, not characters: “▁猫” has two characters but is written as 6.
 */
const text = (value: string) => Buffer.concat([u64(Buffer.byteLength(value)), Buffer.from(value)]);
/**
 * `concat` fills up to the given length with zeros: 33 bytes become 64, and 32 stay 32. GGUF
 * aligns its tensors to 32 bytes by default.
 */
const padded = (bytes: Buffer) => Buffer.concat([bytes], Math.ceil(bytes.length / 32) * 32);

type Value = string | number | boolean | string[] | Float32Array;
/** Its shape, and the value at each place; zeros when left out. */
type Tensor = [shape: number[], value?: (at: number) => number];

/**
 * Writes the type's number before the value; an array also gives the type and count of its
 * elements. A whole number goes out as an unsigned integer, so a float setting that happens to be
 * whole must come in a `Float32Array` or be read as the wrong type.
 */
function typed(value: Value): Buffer[] {
  if (typeof value === 'string') return [u32(8), text(value)];
  if (typeof value === 'boolean') return [u32(7), Buffer.of(Number(value))];
  if (typeof value === 'number') return Number.isInteger(value) ? [u32(4), u32(value)] : [u32(6), f32([value])];
  if (value instanceof Float32Array) return [u32(9), u32(6), u64(value.length), f32(value)];
  return [u32(9), u32(8), u64(value.length), ...value.map(text)];
}

function gguf(values: Record<string, Value>, tensors: Record<string, Tensor>): Buffer {
  const head: Buffer[] = [
    Buffer.from('GGUF'),
    u32(3),
    u64(Object.keys(tensors).length),
    u64(Object.keys(values).length),
  ];
  for (const [key, value] of Object.entries(values)) head.push(text(key), ...typed(value));
  let data = Buffer.alloc(0);
  for (const [name, [shape, value = () => 0]] of Object.entries(tensors)) {
    // Offsets count from the start of the data, not of the file. As every tensor is padded,
    // `data.length` is where this one begins: after a first tensor of 32 floats, the next is at
    // 128.
    head.push(text(name), u32(shape.length), ...shape.map(u64), u32(0), u64(data.length));
    // `at` runs through the first dimension fastest, so for a shape of `[WIDTH, n]` the column is
    // `at % WIDTH` and the row `Math.floor(at / WIDTH)`.
    const numbers = Array.from({ length: shape.reduce((a, b) => a * b) }, (_, at) => value(at));
    data = Buffer.concat([data, padded(f32(numbers))]);
  }
  return Buffer.concat([padded(Buffer.concat(head)), data]);
}

const each = (names: string[], weight: Tensor): Record<string, Tensor> =>
  Object.fromEntries(
    names.flatMap((name) => [
      [`${name}.weight`, weight],
      [`${name}.bias`, [[WIDTH]]],
    ]),
  );
const ones: Tensor = [[WIDTH], () => 1];
const zeros: Tensor = [[WIDTH, WIDTH]];
const layers = (block: string) =>
  each(
    ['attn_q', 'attn_k', 'attn_v', 'ffn_up', 'ffn_down'].map((name) => `${block}.${name}`),
    zeros,
  );

/** One block that changes nothing: a text's vector is the mean of the topics of its words. */
function textModel(): Buffer {
  // The five special tokens must stay first and in this order, since their ids 0 to 4 are given
  // below.
  const tokens = ['[PAD]', '[UNK]', '[CLS]', '[SEP]', '[MASK]', ...TOPICS.flat().map((word) => `▁${word}`)];
  // Cuts off the “▁” before looking. “kitten” is token 6 in topic 0, so its row of the embedding
  // has a 1 at place 192 and zeros elsewhere. Special tokens give -1, which matches no column and
  // leaves their rows zero.
  const topicOf = (token: number) => TOPICS.findIndex((words) => words.includes(tokens[token]!.slice(1)));
  return gguf(
    {
      'general.architecture': 'bert',
      'bert.context_length': 2048,
      'bert.embedding_length': WIDTH,
      'bert.feed_forward_length': WIDTH,
      'bert.block_count': 1,
      'bert.pooling_type': 1,
      'bert.attention.head_count': 1,
      'bert.attention.causal': false,
      'bert.attention.layer_norm_epsilon': 1e-12,
      'tokenizer.ggml.model': 'bert',
      'tokenizer.ggml.tokens': tokens,
      'tokenizer.ggml.token_type_count': 2,
      'tokenizer.ggml.padding_token_id': 0,
      'tokenizer.ggml.unknown_token_id': 1,
      'tokenizer.ggml.bos_token_id': 2,
      'tokenizer.ggml.seperator_token_id': 3,
      'tokenizer.ggml.mask_token_id': 4,
    },
    {
      'token_embd.weight': [[WIDTH, tokens.length], (at) => Number(topicOf(Math.floor(at / WIDTH)) === at % WIDTH)],
      'token_types.weight': [[WIDTH, 2]],
      'position_embd.weight': [[WIDTH, 2048]],
      ...each(['token_embd_norm', 'blk.0.attn_output_norm', 'blk.0.layer_output_norm'], ones),
      ...each(['blk.0.attn_output'], zeros),
      ...layers('blk.0'),
    },
  );
}

/** Takes the red of a picture for the first topic, and its blue for the second. */
function projector(): Buffer {
  const [patch, side] = [4, 16];
  // A patch has 16 weights for each channel and 48 for each topic. Places 0 to 15 are red for the
  // first topic and get 1; places 32 to 47 are its blue and get -0.25. A pure red patch thus
  // scores 16 on the first axis and -4 on the second.
  const colour = (at: number) => {
    const [channel, topic] = [Math.floor(at / patch ** 2) % 3, Math.floor(at / (3 * patch ** 2))];
    if (topic > 1 || channel === 1) return 0;
    return (channel === 0) === (topic === 0) ? 1 : -0.25;
  };
  // The final projection is the identity, with ones at every 33rd place, so the axes set by
  // `colour` come out in the same order.
  return gguf(
    {
      'general.architecture': 'clip',
      'general.type': 'mmproj',
      'clip.has_vision_encoder': true,
      'clip.projector_type': 'gemma3',
      'clip.use_gelu': true,
      'clip.vision.image_size': side,
      'clip.vision.patch_size': patch,
      'clip.vision.embedding_length': WIDTH,
      'clip.vision.feed_forward_length': WIDTH,
      'clip.vision.projection_dim': WIDTH,
      'clip.vision.block_count': 1,
      'clip.vision.attention.head_count': 1,
      'clip.vision.attention.layer_norm_epsilon': 1e-6,
      'clip.vision.image_mean': new Float32Array(3),
      'clip.vision.image_std': new Float32Array(3).fill(1),
    },
    {
      'v.patch_embd.weight': [[patch, patch, 3, WIDTH], colour],
      'v.patch_embd.bias': [[WIDTH]],
      'v.position_embd.weight': [[WIDTH, (side / patch) ** 2]],
      ...each(['v.blk.0.ln1', 'v.blk.0.ln2', 'v.post_ln'], ones),
      ...each(['v.blk.0.attn_out'], zeros),
      ...layers('v.blk.0'),
      'mm.soft_emb_norm.weight': ones,
      'mm.input_projection.weight': [[WIDTH, WIDTH], (at) => Number(at % (WIDTH + 1) === 0)],
    },
  );
}

/** A hub with a model that knows three topics, and the environment in which the application downloads it there. */
export async function serveToyModel() {
  const files: Record<string, Buffer> = { 'toy.gguf': textModel(), 'mmproj-toy.gguf': projector() };
  // The sums are taken once, here. A file exchanged in `files` later no longer fits them, which is
  // how a test can serve a damaged model.
  const table = Object.entries(files).map(([name, bytes]) => ({
    path: `model/${name}`,
    size: bytes.length,
    sha256: createHash('sha256').update(bytes).digest('hex'),
  }));
  const hub = await startFakeHub({ 'ggml-org/embeddinggemma-2-GGUF': files });
  return { ...hub, files, env: { HF_ENDPOINT: hub.url, KQ_SEMANTIC_MODEL: JSON.stringify(table) } };
}
