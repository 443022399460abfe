/*
 * Computes recurrent models a sample at a time, with each layer's hidden values as the input of
 * the next. The state lives in the layers and carries over from block to block, so blocks have to
 * come in order. The constructor first feeds silence until the state hardly moves, and `run` then
 * replaces each sample with a weighted sum of the last layer's hidden values plus a bias.
 */
import type { LstmLayer, Network } from './file.ts';

/**
 * The same as 1 / (1 + e^-x).
 */
const sigmoid = (x: number) => 0.5 + 0.5 * Math.tanh(x / 2);

/** Frames of silence after which a model is at rest at the latest. */
const LONGEST_REST = 24_000;
/**
 * The largest change of a cell value in one frame that still counts as rest.
 */
const REST = 1e-7;

class Layer {
  readonly hidden: Float64Array;
  private readonly cell: Float64Array;
  private readonly bias: Float64Array;
  /** By what they are multiplied with, so that all gates are summed side by side. */
  private readonly columns: Float64Array[];
  /**
   * Reused at every step: the input, forget, cell and output gates, each as long as `hidden`.
   */
  private readonly gates: Float64Array;

  constructor({ weights, bias, hidden, cell }: LstmLayer) {
    this.hidden = Float64Array.from(hidden);
    this.cell = Float64Array.from(cell);
    this.bias = Float64Array.from(bias);
    this.gates = new Float64Array(bias.length);
    // The layer's inputs and its own hidden values together.
    const width = weights.length / bias.length;
    this.columns = Array.from({ length: width }, (_, column) =>
      Float64Array.from(bias, (_, row) => weights[row * width + column]),
    );
  }

  /** Gives how far its state has moved. */
  step(input: ArrayLike<number>): number {
    const { hidden, cell, gates, columns } = this;
    const count = hidden.length;
    gates.set(this.bias);
    for (let column = 0; column < columns.length; column++) {
      // The first columns belong to the input, the rest to the hidden values of the frame before.
      // Those are overwritten only further down, once all gates are summed.
      const value = column < input.length ? input[column] : hidden[column - input.length];
      const weights = columns[column];
      for (let row = 0; row < gates.length; row++) gates[row] += weights[row] * value;
    }
    let moved = 0;
    for (let at = 0; at < count; at++) {
      // The forget gate decides how much of the old cell stays, and the input gate how much of the
      // new value comes in.
      const kept = sigmoid(gates[count + at]) * cell[at];
      const next = kept + sigmoid(gates[at]) * Math.tanh(gates[2 * count + at]);
      moved = Math.max(moved, Math.abs(next - cell[at]));
      cell[at] = next;
      hidden[at] = sigmoid(gates[3 * count + at]) * Math.tanh(next);
    }
    return moved;
  }
}

/** Runs models that keep a state from sample to sample. */
export class Lstm {
  readonly past = 0;
  private readonly layers: Layer[];
  private readonly head: Float32Array;
  private readonly sample = new Float64Array(1);

  constructor({ layers, head }: Extract<Network, { type: 'lstm' }>) {
    this.layers = layers.map((layer) => new Layer(layer));
    this.head = head;
    // Or it would begin with a thump.
    for (let frame = 0; frame < LONGEST_REST; frame++) if (this.step(0) < REST) break;
  }

  run(block: Float32Array): void {
    // Each step changes this array in place, so it can be fetched once for the whole block.
    const { hidden } = this.layers.at(-1)!;
    const bias = this.head[hidden.length];
    for (let frame = 0; frame < block.length; frame++) {
      this.step(block[frame]);
      let sum = bias;
      for (let at = 0; at < hidden.length; at++) sum += this.head[at] * hidden[at];
      block[frame] = sum;
    }
  }

  /**
   * Gives the largest movement in any layer, so the model counts as resting only when all of them
   * do.
   */
  private step(sound: number): number {
    this.sample[0] = sound;
    let input: ArrayLike<number> = this.sample;
    let moved = 0;
    for (const layer of this.layers) {
      moved = Math.max(moved, layer.step(input));
      input = layer.hidden;
    }
    return moved;
  }
}
