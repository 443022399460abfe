import { BLOCK } from '../effect.ts';
import type { Activation, Convolution, Network, Voice } from './file.ts';
import { type Loops, loopsOver, OUTPUTS } from './loops.ts';

const FLOAT = 4;
const PAGE = 65_536;
/** Frames that are written behind the past, before what still counts of them moves back to the beginning. */
const ROOM = 16 * BLOCK;

const padded = (rows: number) => Math.ceil(rows / OUTPUTS) * OUTPUTS;

/** Sound in the loops' memory, a row for each channel. Addresses and distances are in bytes. */
interface Rows {
  address: number;
  rows: number;
  /** From one row to the next. */
  stride: number;
  /** Frames that a convolution looks back at. */
  past: number;
}

/** What a convolution adds to its outputs: one row times a factor for each, or its own row for each. */
interface Extra {
  from: Rows;
  factors?: Float32Array;
}

interface Step {
  run(): void;
  makes: Rows;
}

type Convolutional = Exclude<Network, { type: 'lstm' }>;

/** Runs models that are made of convolutions, a block at a time. */
export class Convolutions {
  /** How long it sounds on after its input has ended, in frames. */
  readonly past: number;
  private readonly scale: number;
  private readonly sound: Rows;
  private readonly result: Rows;
  private readonly steps: Step[] = [];
  private readonly remembered: Rows[] = [];
  private readonly weights: [address: number, values: Float32Array][] = [];
  private size = 0;
  private readonly memory: Float32Array;
  private readonly loops: Loops;
  /** Frames since the past of all rows lay at their beginning. */
  private at = 0;
  private frames = BLOCK;

  constructor(network: Convolutional) {
    this.sound = this.take(1, network.type === 'chain' ? lookBack(network.layers[0]?.convolution ?? network.head) : 0);
    this.result = network.type === 'waves' ? this.layWaves(network) : this.layChain(network);
    this.past = this.remembered.reduce((sum, { past }) => sum + past, 0);
    this.scale = network.type === 'waves' ? network.scale : 1;
    const memory = new WebAssembly.Memory({ initial: Math.ceil(this.size / PAGE) });
    this.memory = new Float32Array(memory.buffer);
    this.loops = loopsOver(memory);
    for (const [address, values] of this.weights) this.memory.set(values, address / FLOAT);
    this.settle();
  }

  /** Changes a block in place, or a shorter one that can be divided by `FRAMES`. */
  run(block: Float32Array): void {
    this.frames = block.length;
    if (this.at + this.frames > ROOM) this.moveBack();
    this.memory.set(block, this.now(this.sound) / FLOAT);
    for (const step of this.steps) step.run();
    const from = this.now(this.result) / FLOAT;
    for (let frame = 0; frame < this.frames; frame++) block[frame] = this.memory[from + frame] * this.scale;
    this.at += this.frames;
  }

  private layWaves({ arrays }: Extract<Network, { type: 'waves' }>): Rows {
    let heard = this.sound;
    let summed: Rows | undefined;
    for (const { begin, layers, head } of arrays) {
      const channels = begin.outputs;
      let state = this.take(channels, lookBack(layers[0].voice.convolution));
      this.convolve(begin, heard, state);
      const sum = this.take(channels, lookBack(head));
      this.copy(summed, sum);
      for (const [index, { voice, gate, onward }] of layers.entries()) {
        const made = this.sing(voice, state);
        if (gate) this.combine('multiply', made, this.sing(gate, state));
        this.combine('add', sum, made);
        const after = layers[index + 1];
        const next = this.take(channels, after && lookBack(after.voice.convolution));
        this.convolve(onward, made, next, { from: state });
        state = next;
      }
      heard = state;
      summed = this.take(head.outputs);
      this.convolve(head, sum, summed);
    }
    return summed!;
  }

  private layChain({ layers, head }: Extract<Network, { type: 'chain' }>): Rows {
    let state = this.sound;
    for (const [index, { convolution, activation }] of layers.entries()) {
      const next = this.take(convolution.outputs, lookBack(layers[index + 1]?.convolution ?? head));
      this.convolve(convolution, state, next);
      this.activate(activation, next);
      state = next;
    }
    const result = this.take(head.outputs);
    this.convolve(head, state, result);
    return result;
  }

  private take(channels: number, past = 0): Rows {
    const stride = (past === 0 ? BLOCK : past + ROOM) * FLOAT;
    const rows = { address: this.size, rows: padded(channels), stride, past };
    this.size += rows.rows * stride;
    if (past > 0) this.remembered.push(rows);
    return rows;
  }

  /** Where the present block begins in the first row. */
  private now({ address, past }: Rows): number {
    return past === 0 ? address : address + (past + this.at) * FLOAT;
  }

  private add(makes: Rows, run: () => void): void {
    this.steps.push({ makes, run });
  }

  private sing({ convolution, mixer, activation }: Voice, state: Rows): Rows {
    const made = this.take(convolution.outputs);
    this.convolve(convolution, state, made, { from: this.sound, factors: mixer });
    this.activate(activation, made);
    return made;
  }

  private convolve(convolution: Convolution, from: Rows, to: Rows, extra?: Extra): void {
    const { inputs, taps, dilation } = convolution;
    const beside = extra?.from ?? from;
    const besideStride = extra && !extra.factors ? beside.stride : 0;
    const groups = groupsOf(convolution, extra).map((group) => {
      this.weights.push([this.size, group]);
      this.size += group.byteLength;
      return this.size - group.byteLength;
    });
    const begins = lookBack(convolution) * FLOAT;
    this.add(to, () => {
      const input = this.now(from) - begins;
      let output = this.now(to);
      let other = this.now(beside);
      for (const weights of groups) {
        const sources = [input, from.stride, weights, inputs, taps, dilation * FLOAT] as const;
        this.loops.convolve(output, to.stride, ...sources, other, besideStride, this.frames);
        output += OUTPUTS * to.stride;
        other += OUTPUTS * besideStride;
      }
    });
  }

  /** Runs something over each row's present block. */
  private each(rows: Rows, run: (from: number, to: number, row: number) => void): void {
    const from = this.now(rows);
    // Without a past whole blocks lie behind each other.
    const pieces = rows.past === 0 && this.frames === BLOCK ? 1 : rows.rows;
    const length = ((this.frames * rows.rows) / pieces) * FLOAT;
    for (let row = 0; row < pieces; row++) run(from + row * rows.stride, from + row * rows.stride + length, row);
  }

  private activate(activation: Activation, rows: Rows): void {
    const { type } = activation;
    const copy = type === 'silu' ? this.take(rows.rows) : undefined;
    this.add(rows, () => {
      this.each(rows, (from, to, row) => {
        if (copy) this.move(from, to, copy.address + row * BLOCK * FLOAT);
        if (type === 'tanh') this.loops.tanh(from, to, 1, 1, 0);
        else if (type === 'rectified') this.loops.rectify(from, to, activation.slope);
        else if (type === 'hardTanh') this.loops.clamp(from, to);
        else this.loops.tanh(from, to, 0.5, 0.5, 0.5);
        if (copy) this.loops.multiply(from, to, copy.address + row * BLOCK * FLOAT);
      });
    });
  }

  /** `other` has no past. */
  private combine(operation: 'add' | 'multiply', rows: Rows, other: Rows): void {
    this.add(rows, () =>
      this.each(rows, (from, to, row) => this.loops[operation](from, to, other.address + row * BLOCK * FLOAT)),
    );
  }

  /** Begins a sum with what `from` holds, which has no past either; else with nothing. */
  private copy(from: Rows | undefined, to: Rows): void {
    this.add(to, () =>
      this.each(to, (start, end, row) => {
        const source = from && from.address + row * BLOCK * FLOAT;
        if (source === undefined) this.memory.fill(0, start / FLOAT, end / FLOAT);
        else this.move(source, source + end - start, start);
      }),
    );
  }

  private move(from: number, to: number, target: number): void {
    this.memory.copyWithin(target / FLOAT, from / FLOAT, to / FLOAT);
  }

  /** Fills every past with what it comes to in silence, or the model would begin with a thump. */
  private settle(): void {
    for (const { run, makes } of this.steps) {
      run();
      if (makes.past === 0) continue;
      for (let row = 0; row < makes.rows; row++) {
        const from = (makes.address + row * makes.stride) / FLOAT;
        this.memory.fill(this.memory[from + makes.past], from, from + makes.past);
      }
    }
  }

  private moveBack(): void {
    for (const { address, rows, stride, past } of this.remembered) {
      for (let row = 0; row < rows; row++) {
        const begin = address + row * stride;
        const from = begin + this.at * FLOAT;
        this.move(from, from + past * FLOAT, begin);
      }
    }
    this.at = 0;
  }
}

const lookBack = ({ taps, dilation }: Convolution): number => (taps - 1) * dilation;

/** The weights as the loops take them, by four outputs. */
function groupsOf({ inputs, outputs, taps, weights, bias }: Convolution, extra?: Extra): Float32Array[] {
  const each = inputs * taps;
  return Array.from({ length: padded(outputs) / OUTPUTS }, (_, index) => {
    const group = new Float32Array(OUTPUTS * (2 + each));
    for (let lane = 0; lane < OUTPUTS; lane++) {
      const output = index * OUTPUTS + lane;
      if (output >= outputs) break;
      group[lane] = bias?.[output] ?? 0;
      if (extra) group[OUTPUTS + lane] = extra.factors?.[output] ?? 1;
      for (let at = 0; at < each; at++) group[OUTPUTS * (2 + at) + lane] = weights[output * each + at];
    }
    return group;
  });
}
