/** Trained models of guitar amps, as their `.nam` files hold them. */

export const LARGEST_FILE = 5_000_000;
/** More would take a third of a core. */
const MOST_WEIGHTS = 100_000;
/** Numbers that a model keeps of what it has heard: a small file could ask for 20 GB. */
const LONGEST_MEMORY = 16_000_000;
/**
 * Used when neither the model nor the container around it names a rate.
 */
const STANDARD_RATE = 48_000;

export type Activation =
  | { type: 'tanh' | 'sigmoid' | 'silu' | 'hardTanh' }
  /** Of what lies below 0 it lets this share through. */
  | { type: 'rectified'; slope: number };

/** Weights lie by output, input and tap, the oldest tap first. */
export interface Convolution {
  /**
   * Rows it reads. Each of them has to keep (taps - 1) * dilation earlier frames.
   */
  inputs: number;
  outputs: number;
  taps: number;
  /**
   * Frames between neighbouring taps. Three taps with a dilation of 4 hear the frames 8, 4 and 0
   * back.
   */
  dilation: number;
  weights: Float32Array;
  /**
   * One value for each output; where it is missing, 0 is added.
   */
  bias?: Float32Array;
}

export interface Voice {
  convolution: Convolution;
  /** How much of the sound itself each output gets. */
  mixer: Float32Array;
  activation: Activation;
}

export interface WaveLayer {
  voice: Voice;
  /** Opens and closes the voice. */
  gate?: Voice;
  /**
   * What it makes of the voice is added to the state that the layer heard, and that sum is the
   * next layer's state.
   */
  onward: Convolution;
}

export interface WaveArray {
  /**
   * Brings what the array hears to the number of channels that its layers share.
   */
  begin: Convolution;
  layers: WaveLayer[];
  /**
   * Turns the sum of all the layers' voices into what the next array's sum begins with, or, in the
   * last array, into the result.
   */
  head: Convolution;
}

export interface LstmLayer {
  /** By row: the input, forget, cell and output gates, each for all hidden values. */
  weights: Float32Array;
  /**
   * In the same order as the rows of `weights`, so four times as long as `hidden`.
   */
  bias: Float32Array;
  /**
   * This and `cell` are the state that the model starts from, not a result of running it.
   */
  hidden: Float32Array;
  cell: Float32Array;
}

export type Network =
  | { type: 'waves'; arrays: WaveArray[]; scale: number }
  | { type: 'chain'; layers: { convolution: Convolution; activation: Activation }[]; head: Convolution }
  | { type: 'lstm'; layers: LstmLayer[]; head: Float32Array };

export interface AmpModel {
  sampleRate: number;
  /** In dB, of its answer to a usual sound; many files don't tell. */
  loudness?: number;
  /** It was recorded with its cabinet. */
  hasCabinet: boolean;
  network: Network;
}

/** What is wrong with a file, for whoever chose it. */
export class UnreadableAmp extends Error {
  readonly zh: string;
  constructor(zh: string, en: string) {
    super(en);
    this.zh = zh;
  }
}

type Fields = Readonly<Record<string, unknown>>;

/**
 * For files that contradict themselves or go beyond a limit; `unknown` is for those that may be
 * sound but ask for something that isn't computed here.
 */
const broken = (part: string) => new UnreadableAmp(`箱头模型坏了：${part}`, `The amp model is damaged: ${part}`);
const unknown = (part: string) =>
  new UnreadableAmp(`这种箱头模型还放不了：${part}`, `Amp models of this kind can’t be played yet: ${part}`);

/**
 * Lists and null are objects to `typeof` as well, so both are refused by name before the cast.
 */
function fieldsOf(value: unknown, name: string): Fields {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) throw broken(name);
  return value as Fields;
}

/**
 * An empty list is refused too, so callers may count on a first and a last entry.
 */
function listOf(value: unknown, name: string, most: number): unknown[] {
  if (!Array.isArray(value) || value.length === 0 || value.length > most) throw broken(name);
  return value;
}

/**
 * `Number.isInteger` is false for strings and for undefined, so a missing field fails here as
 * well, unless the caller puts a default in its place.
 */
function whole(value: unknown, name: string, most: number, least = 1): number {
  if (!Number.isInteger(value) || (value as number) < least || (value as number) > most) throw broken(name);
  return value as number;
}

/**
 * With these bounds the products of a shape stay exact integers, so a shape that needs more
 * weights than the file has is refused in `take` before anything is copied.
 */
const MOST_CHANNELS = 256;
const MOST_LAYERS = 200;
const LONGEST_DILATION = 65_536;

const ACTIVATIONS: Readonly<Record<string, Activation>> = {
  Tanh: { type: 'tanh' },
  Sigmoid: { type: 'sigmoid' },
  SiLU: { type: 'silu' },
  Hardtanh: { type: 'hardTanh' },
  ReLU: { type: 'rectified', slope: 0 },
  LeakyReLU: { type: 'rectified', slope: 0.01 },
};

/**
 * Takes a bare name or an object with a `type`. The slope counts for `LeakyReLU` alone: 0.01 if it
 * is left out, but refused if it is null or outside 0 to 1.
 */
function activationOf(value: unknown): Activation {
  const { type, negative_slope: slope = 0.01 } =
    typeof value === 'string' ? { type: value } : fieldsOf(value, 'activation');
  // The name comes from the file, and a plain lookup would also find inherited members such as
  // `constructor`.
  const found = typeof type === 'string' && Object.hasOwn(ACTIVATIONS, type) ? ACTIVATIONS[type] : undefined;
  if (!found) throw unknown(String(type));
  if (type !== 'LeakyReLU') return found;
  if (typeof slope !== 'number' || !(slope >= 0 && slope <= 1)) throw broken('negative_slope');
  return { type: 'rectified', slope };
}

/** The flat list of a file's weights, taken piece by piece. */
class Weights {
  private readonly all: Float32Array;
  /**
   * Where the next piece begins. Nothing in the file marks the pieces, so the order in which the
   * readers call `take` is the format itself.
   */
  private at = 0;
  /** How much of what it hears the model keeps, in numbers. */
  private remembered = 0;

  constructor(value: unknown) {
    const list = listOf(value, 'weights', MOST_WEIGHTS);
    // Without the check of the type, null would become 0 and "1" would become 1. As NaN they fail
    // below, as do numbers too large for 32 bits, which become infinite.
    this.all = Float32Array.from(list, (weight) => (typeof weight === 'number' ? weight : Number.NaN));
    if (!this.all.every(Number.isFinite)) throw broken('weights');
  }

  /**
   * Gives a copy, so a caller may change its piece in place, as `linear` does when it reverses its
   * weights.
   */
  take(count: number): Float32Array {
    const from = this.at;
    this.at += count;
    if (this.at > this.all.length) throw broken('weights');
    return this.all.slice(from, this.at);
  }

  /**
   * Takes the weights first and then, if there are any, the biases.
   */
  convolution(shape: Omit<Convolution, 'weights' | 'bias'>, hasBias: boolean): Convolution {
    const { inputs, outputs, taps, dilation } = shape;
    // Each input keeps the frames between its oldest and its newest tap: 16 inputs with 3 taps and
    // a dilation of 512 add 16 * 2 * 512 = 16384. The sum runs over the whole model, since many
    // layers within the limits could still exceed the memory together.
    this.remembered += inputs * (taps - 1) * dilation;
    if (this.remembered > LONGEST_MEMORY) throw broken('dilations');
    const weights = this.take(outputs * inputs * taps);
    return { ...shape, weights, ...(hasBias && { bias: this.take(outputs) }) };
  }

  /**
   * Has to come after the last `take`. Weights left over mean that the shape from the
   * configuration isn't the one that the file was written for.
   */
  end(): void {
    if (this.at !== this.all.length) throw broken('weights');
  }
}

/** A convolution that makes only some of the outputs. */
function outputsOf({ weights, bias, ...shape }: Convolution, first: number, outputs: number): Convolution {
  const each = shape.inputs * shape.taps;
  // Weights lie by output first, so neighbouring outputs are one unbroken piece. With 16 inputs
  // and 3 taps each output has 48, and the outputs from 16 on begin at 768. The piece shares its
  // memory with the whole convolution.
  const own = weights.subarray(first * each, (first + outputs) * each);
  return { ...shape, outputs, weights: own, ...(bias && { bias: bias.subarray(first, first + outputs) }) };
}

/**
 * With one tap it mixes the channels of a single frame and needs no past.
 */
const plain = (inputs: number, outputs: number) => ({ inputs, outputs, taps: 1, dilation: 1 });

/**
 * An object counts as on unless its `active` is false.
 */
const isOff = (value: unknown): boolean =>
  value === undefined || value === null || value === false || (value as Fields).active === false;

/** Refuses what would change the sound and isn't computed here. */
function refuseRarities(config: Fields, channels: number): void {
  // Only fields that the file has are looked at, so a missing one passes. `layer1x1` is the other
  // way round from the rest: the layers here always compute it as `onward`, so it is refused when
  // it is switched off.
  for (const [name, value] of Object.entries(config)) {
    const isRare =
      ((name.endsWith('_film') || name === 'head1x1' || name === 'slimmable') && !isOff(value)) ||
      (name === 'layer1x1' && value !== undefined && value !== null && isOff(value)) ||
      (name.startsWith('groups') && value !== 1) ||
      (name === 'bottleneck' && value !== channels);
    if (isRare) throw unknown(name);
  }
}

/** One value for all layers, or a list with one for each. */
const forLayer = (value: unknown, index: number): unknown => (Array.isArray(value) ? value[index] : value);

/**
 * Gives no activation or one, to be put behind the voice's own. The length of that joined list
 * then decides how many outputs the layer's convolution has.
 */
function gateOf(config: Fields, index: number): Activation[] {
  // `gated` counts only where `gating_mode` is missing or null for this layer.
  const mode = forLayer(config.gating_mode, index) ?? (config.gated === true ? 'gated' : 'none');
  if (mode === 'none') return [];
  if (mode !== 'gated') throw unknown(`gating_mode ${mode}`);
  return [activationOf(forLayer(config.secondary_activation, index) ?? 'Sigmoid')];
}

/**
 * Without a `head` of its own the array has a head of one tap, described by `head_size` and
 * `head_bias`. Otherwise the object gives the outputs, taps and bias, and the head may look back.
 */
function headOf(config: Fields, channels: number, weights: Weights): Convolution {
  if (isOff(config.head)) {
    const outputs = whole(config.head_size, 'head_size', MOST_CHANNELS);
    return weights.convolution(plain(channels, outputs), config.head_bias === true);
  }
  const head = fieldsOf(config.head, 'head');
  const outputs = whole(head.out_channels, 'head', MOST_CHANNELS);
  const taps = whole(head.kernel_size, 'head', 4096);
  return weights.convolution({ ...plain(channels, outputs), taps }, head.bias === true);
}

/**
 * The weights come in this order: `begin`, then for each layer the convolution, the mixer and
 * `onward`, and the head last. Moving one of these calls would give every later piece the wrong
 * numbers, often without an error, as the total stays the same.
 */
function waveArray(config: Fields, weights: Weights): WaveArray {
  const inputs = whole(config.input_size, 'input_size', MOST_CHANNELS);
  const channels = whole(config.channels, 'channels', MOST_CHANNELS);
  // Voices are mixed with the sound itself, which is a single channel, so no other size can be
  // accepted.
  whole(config.condition_size ?? 1, 'condition_size', 1);
  refuseRarities(config, channels);
  const begin = weights.convolution(plain(inputs, channels), false);
  const layers = listOf(config.dilations, 'dilations', MOST_LAYERS).map((given, index): WaveLayer => {
    const dilation = whole(given, 'dilations', LONGEST_DILATION);
    // A list that has no entry for this layer falls back to the common `kernel_size`.
    const taps = whole(forLayer(config.kernel_sizes, index) ?? config.kernel_size, 'kernel_size', 4096);
    const activations = [activationOf(forLayer(config.activation, index)), ...gateOf(config, index)];
    const outputs = activations.length * channels;
    // Voice and gate lie in the file as one convolution with their outputs behind each other. With
    // 16 channels and a gate it has 32: 0 to 15 are the voice's, 16 to 31 the gate's, and the
    // mixer is divided in the same way.
    const both = weights.convolution({ inputs: channels, outputs, taps, dilation }, true);
    const mixer = weights.take(outputs);
    const [voice, gate] = activations.map((activation, half) => ({
      activation,
      mixer: mixer.subarray(half * channels, (half + 1) * channels),
      convolution: outputsOf(both, half * channels, channels),
    }));
    // `onward` is taken here, after the mixer of this layer and before the next layer's
    // convolution.
    return { voice, ...(gate && { gate }), onward: weights.convolution(plain(channels, channels), true) };
  });
  return { begin, layers, head: headOf(config, channels, weights) };
}

function waveNet(config: Fields, weights: Weights): Network {
  for (const name of ['condition_dsp', 'head']) if (!isOff(config[name])) throw unknown(name);
  const arrays = listOf(config.layers, 'layers', MOST_LAYERS).map((entry) =>
    waveArray(fieldsOf(entry, 'layers'), weights),
  );
  // Each array hears the last state of the one before and begins its sum with that one's head, so
  // both widths must fit. The first hears one channel, the sound, and the last has to give one.
  arrays.forEach(({ begin, layers, head }, index) => {
    const before = arrays[index - 1];
    const after = arrays[index + 1];
    const inputs = before ? before.begin.outputs : 1;
    const outputs = after ? after.begin.outputs : 1;
    if (layers.length === 0 || begin.inputs !== inputs || head.outputs !== outputs) throw broken('layers');
  });
  // The scale is the very last weight, so it may be taken only after all arrays.
  return { type: 'waves', arrays, scale: weights.take(1)[0] };
}

/** Folds what the batches of the training came to into the convolution before it. */
function normalised(convolution: Convolution, weights: Weights): Convolution {
  const { outputs } = convolution;
  // Each of the four has one value for each output, and a single epsilon follows them.
  const [mean, variance, gain, offset] = [0, 1, 2, 3].map(() => weights.take(outputs));
  const [epsilon] = weights.take(1);
  // An output x becomes (x - mean) * factor + offset. With a gain of 2, a variance of 4 and an
  // epsilon of 0 the factor is 1; a mean of 3 and an offset of 1 then give a bias of -2.
  const factors = gain.map((value, output) => value / Math.sqrt(variance[output] + epsilon));
  // A variance and epsilon that add up to 0 or less would give infinite factors or NaN, which
  // would spread through all later sound.
  if (!factors.every(Number.isFinite)) throw broken('batchnorm');
  // Weights for each output, so that dividing a weight's index by it gives the output whose factor
  // it needs.
  const each = convolution.weights.length / outputs;
  // The bias is set rather than added to, because `convNet` reads a convolution without one when a
  // normalisation follows.
  return {
    ...convolution,
    weights: convolution.weights.map((weight, index) => weight * factors[Math.floor(index / each)]),
    bias: offset.map((value, output) => value - mean[output] * factors[output]),
  };
}

function convNet(config: Fields, weights: Weights): Network {
  const channels = whole(config.channels, 'channels', MOST_CHANNELS);
  const activation = activationOf(config.activation);
  refuseRarities(config, channels);
  const layers = listOf(config.dilations, 'dilations', MOST_LAYERS).map((given, index) => {
    const dilation = whole(given, 'dilations', LONGEST_DILATION);
    // The first layer hears the sound alone, the others hear all channels. Every layer has two
    // taps: the present frame and one that lies `dilation` frames back.
    const shape = { inputs: index === 0 ? 1 : channels, outputs: channels, taps: 2, dilation };
    const isNormalised = config.batchnorm === true;
    // A normalised convolution has no biases in the file; its normalisation comes directly behind
    // its weights and supplies them.
    const convolution = weights.convolution(shape, !isNormalised);
    return { convolution: isNormalised ? normalised(convolution, weights) : convolution, activation };
  });
  return { type: 'chain', layers, head: weights.convolution(plain(channels, 1), true) };
}

/**
 * One long convolution of the sound is the whole model, so it becomes the head of a chain without
 * layers.
 */
function linear(config: Fields, weights: Weights): Network {
  const taps = whole(config.receptive_field, 'receptive_field', MOST_WEIGHTS);
  const head = weights.convolution({ ...plain(1, 1), taps }, config.bias === true);
  // Here the first weight belongs to the newest sample.
  head.weights.reverse();
  return { type: 'chain', layers: [], head };
}

/**
 * Each layer has 4 * hidden rows, as wide as its input and its own hidden values together. With 16
 * hidden values the first layer takes 64 * 17 = 1088 weights and a later one 64 * 32 = 2048.
 */
function lstm(config: Fields, weights: Weights): Network {
  const hidden = whole(config.hidden_size, 'hidden_size', MOST_CHANNELS);
  whole(config.input_size ?? 1, 'input_size', 1);
  const layers = Array.from(
    { length: whole(config.num_layers, 'num_layers', 16) },
    (_, index): LstmLayer => ({
      weights: weights.take(4 * hidden * ((index === 0 ? 1 : hidden) + hidden)),
      bias: weights.take(4 * hidden),
      hidden: weights.take(hidden),
      cell: weights.take(hidden),
    }),
  );
  // A factor for each hidden value, then one bias.
  return { type: 'lstm', layers, head: weights.take(hidden + 1) };
}

const NETWORKS: Readonly<Record<string, (config: Fields, weights: Weights) => Network>> = {
  WaveNet: waveNet,
  ConvNet: convNet,
  Linear: linear,
  LSTM: lstm,
};

/** A container holds the same amp in several sizes, the largest last. */
function largestOf(file: Fields): Fields {
  // Any other file is itself the model.
  if (file.architecture !== 'SlimmableContainer') return file;
  const sizes = listOf(fieldsOf(file.config, 'config').submodels, 'submodels', 100);
  return fieldsOf(fieldsOf(sizes.at(-1), 'submodels').model, 'submodels');
}

const finite = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** Reads the text of a `.nam` file; throws `UnreadableAmp`. */
export function readAmp(text: string): AmpModel {
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch {
    throw broken('JSON');
  }
  const file = fieldsOf(parsed, 'JSON');
  const model = largestOf(file);
  const { architecture, config } = model;
  if (typeof architecture !== 'string') throw broken('architecture');
  const read = Object.hasOwn(NETWORKS, architecture) ? NETWORKS[architecture] : undefined;
  // The name is whatever the file says, so only its beginning goes into the message.
  if (!read) throw unknown(architecture.slice(0, 40));
  const weights = new Weights(model.weights);
  const network = read(fieldsOf(config, 'config'), weights);
  // Only now has the whole shape been read, so only now can leftover weights be told from ones
  // still to come.
  weights.end();
  // The model's own rate comes before the container's. A rate that is given but isn't a number is
  // refused, not replaced by the standard one.
  const sampleRate = finite(model.sample_rate ?? file.sample_rate ?? STANDARD_RATE);
  if (sampleRate === undefined || sampleRate < 8000 || sampleRate > 192_000) throw broken('sample_rate');
  const metadata = fieldsOf(model.metadata ?? file.metadata ?? {}, 'metadata');
  const loudness = finite(metadata.loudness);
  return {
    sampleRate,
    // What no loudness could be is a mistake of the file's.
    ...(loudness !== undefined && Math.abs(loudness) < 100 && { loudness }),
    hasCabinet: typeof metadata.gear_type === 'string' && /cab/i.test(metadata.gear_type),
    network,
  };
}
