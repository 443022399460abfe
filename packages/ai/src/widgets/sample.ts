import { evalWidgetExpr, numberOf, type WidgetBudget, type WidgetEnv } from './evaluate.ts';
import { FUNCTIONS } from './functions.ts';
import type { WidgetExpr } from './parse.ts';

const ARITHMETIC = ['+', '-', '*', '/', '^'];

/** It takes only numbers, gives one, and has no branch. */
function isArithmetic(tree: WidgetExpr, env: WidgetEnv): boolean {
  switch (tree.k) {
    case 'num':
      return true;
    case 'var':
      return typeof (env.get(tree.n) ?? 0) === 'number';
    case 'un':
      return tree.op === '-' && isArithmetic(tree.a, env);
    case 'bin':
      return ARITHMETIC.includes(tree.op) && isArithmetic(tree.a, env) && isArithmetic(tree.b, env);
    case 'call':
      return tree.args.length === 1 && Boolean(FUNCTIONS.get(tree.f)?.apply) && isArithmetic(tree.args[0]!, env);
    default:
      return false;
  }
}

/** Kept from call to call: getting the memory for them takes a page far longer than the arithmetic. */
const columns: Float64Array[] = [];

function columnOf(index: number, length: number): Float64Array {
  if ((columns[index]?.length ?? -1) < length) columns[index] = new Float64Array(length);
  return columns[index]!.subarray(0, length);
}

/** Called by name, the usual ones run inside the loop; through the table each call makes two numbers on the heap. */
function applied(name: string, value: number): number {
  switch (name) {
    case 'sin':
      return Math.sin(value);
    case 'cos':
      return Math.cos(value);
    case 'tan':
      return Math.tan(value);
    case 'exp':
      return Math.exp(value);
    case 'ln':
      return Math.log(value);
    case 'sqrt':
      return Math.sqrt(value);
    case 'abs':
      return Math.abs(value);
    default:
      return FUNCTIONS.get(name)!.apply!(value);
  }
}

/** Leaves the results in `a`. */
function combine(op: string, a: Float64Array, b: Float64Array): void {
  const { length } = a;
  if (op === '+') for (let at = 0; at < length; at++) a[at]! += b[at]!;
  else if (op === '-') for (let at = 0; at < length; at++) a[at]! -= b[at]!;
  else if (op === '*') for (let at = 0; at < length; at++) a[at]! *= b[at]!;
  else if (op === '/') for (let at = 0; at < length; at++) a[at]! /= b[at]!;
  else for (let at = 0; at < length; at++) a[at]! **= b[at]!;
}

/**
 * The numbers that an expression gives for each of the `xs`. Plain arithmetic, as most curves are, is computed a node
 * at a time for all points (vectorized), which is several times as fast and costs the budget the same.
 */
export function sampleWidgetExpr(tree: WidgetExpr, env: WidgetEnv, xs: number[], budget: WidgetBudget): number[] {
  const vars = new Map(env).set('x', 0);
  if (!isArithmetic(tree, vars)) return xs.map((x) => numberOf(evalWidgetExpr(tree, vars.set('x', x), budget)));

  /** A node may overwrite the columns from `first` on, and its values are in that one. */
  function compute(node: WidgetExpr, first: number): Float64Array {
    budget.tick(xs.length);
    const column = columnOf(first, xs.length);
    if (node.k === 'bin') combine(node.op, compute(node.a, first), compute(node.b, first + 1));
    else if (node.k === 'un') {
      compute(node.a, first);
      for (let at = 0; at < column.length; at++) column[at] = -column[at]!;
    } else if (node.k === 'call') {
      compute(node.args[0]!, first);
      for (let at = 0; at < column.length; at++) column[at] = applied(node.f, column[at]!);
    } else if (node.k === 'var' && node.n === 'x') column.set(xs);
    else column.fill(numberOf(evalWidgetExpr(node, vars, budget)));
    return column;
  }
  const values = compute(tree, 0);
  return xs.map((_, at) => values[at]!);
}
