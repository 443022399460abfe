/** Moves the decimal point without the error of a multiplication, so that 1.005 rounds to 1.01. */
function shift(x: number, places: number): number {
  const [digits, exponent] = x.toExponential().split('e');
  return Number(`${digits}e${Number(exponent) + places}`);
}

/** Halves go away from zero, as in the number formats. */
function round(x: number, decimals = 0): number {
  const places = Math.trunc(decimals);
  if (places === 0 || !Number.isFinite(x)) return Math.sign(x) * Math.round(Math.abs(x));
  const shifted = shift(x, places);
  return Math.abs(shifted) > Number.MAX_SAFE_INTEGER ? x : shift(round(shifted), -places);
}

const FACTORIALS = [1];
for (let n = 1, product = 1; n <= 170; n++) {
  product *= n;
  FACTORIALS.push(product);
}

const fact = (n: number): number => (n > 170 ? Infinity : (FACTORIALS[n] ?? NaN));

/** The product at least doubles with each factor, so it overflows, and the loop ends, within 1,024 turns. */
function choose(n: number, k: number): number {
  if (!Number.isInteger(n) || !Number.isInteger(k) || n < 0) return NaN;
  if (k < 0 || k > n) return 0;
  const factors = Math.min(k, n - k);
  let product = 1;
  for (let j = 1; j <= factors && product < Infinity; j++) product *= (n - factors + j) / j;
  return Math.round(product);
}

export interface WidgetFunction {
  /** The least and the most arguments. */
  arity: readonly [number, number];
  /** Absent where the evaluator treats the function itself, because it is lazy or takes more than numbers. */
  apply?: (...numbers: number[]) => number;
  /** Budget steps that a call costs beyond the usual one. */
  cost?: (...numbers: number[]) => number;
}

const MANY = 100;
const unary = (apply: (x: number) => number): WidgetFunction => ({ arity: [1, 1], apply });

/** In the order in which the guide lists them. */
export const FUNCTIONS: ReadonlyMap<string, WidgetFunction> = new Map(
  Object.entries<WidgetFunction>({
    abs: unary(Math.abs),
    min: { arity: [1, MANY], apply: Math.min },
    max: { arity: [1, MANY], apply: Math.max },
    round: { arity: [1, 2], apply: round, cost: (_, decimals) => (decimals ? 20 : 0) },
    floor: unary(Math.floor),
    ceil: unary(Math.ceil),
    sqrt: unary(Math.sqrt),
    cbrt: unary(Math.cbrt),
    pow: { arity: [2, 2], apply: Math.pow },
    exp: unary(Math.exp),
    ln: unary(Math.log),
    log: unary(Math.log),
    log10: unary(Math.log10),
    log2: unary(Math.log2),
    sin: unary(Math.sin),
    cos: unary(Math.cos),
    tan: unary(Math.tan),
    asin: unary(Math.asin),
    acos: unary(Math.acos),
    atan: unary(Math.atan),
    atan2: { arity: [2, 2], apply: Math.atan2 },
    sinh: unary(Math.sinh),
    cosh: unary(Math.cosh),
    tanh: unary(Math.tanh),
    clamp: { arity: [3, 3], apply: (x, a, b) => Math.min(Math.max(x, a), b) },
    lerp: { arity: [3, 3], apply: (a, b, t) => a + (b - a) * t },
    sign: unary(Math.sign),
    hypot: { arity: [1, MANY], apply: Math.hypot },
    fact: unary(fact),
    choose: { arity: [2, 2], apply: choose, cost: (n, k) => Math.max(0, Math.min(k, n - k, 1024)) >> 2 },
    sum: { arity: [3, 3] },
    if: { arity: [3, 3] },
    len: { arity: [1, 1] },
    mod: { arity: [2, 2], apply: (a, b) => ((a % b) + b) % b },
    str: { arity: [1, 1] },
    fmt: { arity: [1, 2] },
  }),
);

export const CONSTANTS: ReadonlyMap<string, number> = new Map([
  ['pi', Math.PI],
  ['e', Math.E],
]);
