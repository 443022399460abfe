/*
 * Parses expression source into a tree and finds the variables a tree depends on.
 * parseWidgetSource strips the "=" and consults the cache; parseWidgetExpr tokenizes the text and
 * descends through inner functions that share one token position and one depth counter. Function
 * names and argument counts are checked while parsing, but an unknown variable simply becomes a
 * var node. Errors are thrown as WidgetExprError.
 */
import { mt } from '@lumivane/core/i18n';
import { CONSTANTS, FUNCTIONS } from './functions.ts';
import { tokenizeWidgetExpr, WidgetExprError, type WidgetToken } from './tokenize.ts';

export type WidgetExpr =
  | { k: 'num'; v: number }
  | { k: 'str'; v: string }
  | { k: 'bool'; v: boolean }
  | { k: 'var'; n: string }
  | { k: 'un'; op: string; a: WidgetExpr }
  | { k: 'bin'; op: string; a: WidgetExpr; b: WidgetExpr }
  | { k: 'cond'; c: WidgetExpr; a: WidgetExpr; b: WidgetExpr }
  | { k: 'call'; f: string; args: WidgetExpr[] };

/** Infix operators that group from the left, loosest first. */
const LEVELS = [['||'], ['&&'], ['==', '!='], ['<', '<=', '>', '>=', 'in'], ['+', '-'], ['*', '/', '%']];
/**
 * Maps '||' to 0 and so on up to '*' at 5. The operators '^' and '?' are absent because prefix and
 * conditional handle them.
 */
const PRECEDENCE = new Map(LEVELS.flatMap((operators, level) => operators.map((op) => [op, level] as const)));

/** Bounds both the parser's recursion and the tree's height, which every walk over it recurses through. */
const MAX_DEPTH = 200;

const tooDeep = () => new WidgetExprError(mt('表达式太长或嵌套太深', 'expression is too long or nested too deeply'));

/**
 * `at` counts from 0 and the message from 1, so the stray b in `a b` is reported at char 3.
 */
function unexpected({ t, v, at }: WidgetToken, wanted?: string): WidgetExprError {
  if (wanted)
    return new WidgetExprError(mt(`第 ${at + 1} 个字：这里应为「${wanted}」`, `char ${at + 1}: expected "${wanted}"`));
  if (t === 'end') return new WidgetExprError(mt('表达式不完整', 'incomplete expression'));
  return new WidgetExprError(mt(`第 ${at + 1} 个字：这里不该有「${v}」`, `char ${at + 1}: unexpected "${v}"`));
}

function checkCall(name: string, count: number): void {
  const arity = FUNCTIONS.get(name)?.arity;
  if (!arity) {
    const names = [...FUNCTIONS.keys()].join(' ');
    throw new WidgetExprError(
      mt(`未知函数 ${name}（可用：${names}）`, `unknown function ${name} (available: ${names})`),
    );
  }
  const [least, most] = arity;
  if (count >= least && count <= most) return;
  const wanted = least === most ? least : `${least}–${most}`;
  throw new WidgetExprError(
    mt(`${name} 要 ${wanted} 个参数`, `${name} takes ${wanted} argument${most > 1 ? 's' : ''}`),
  );
}

/**
 * The height check and the variable search both see a tree through this function, so a new kind of
 * node with operands must be added here.
 */
function operandsOf(tree: WidgetExpr): WidgetExpr[] {
  if (tree.k === 'un') return [tree.a];
  if (tree.k === 'bin') return [tree.a, tree.b];
  if (tree.k === 'cond') return [tree.c, tree.a, tree.b];
  return tree.k === 'call' ? tree.args : [];
}

/**
 * Gives up once the height is used up, so checking an overly tall tree cannot itself overflow the
 * stack.
 */
const fitsIn = (tree: WidgetExpr, height: number): boolean =>
  height > 0 && operandsOf(tree).every((operand) => fitsIn(operand, height - 1));

/** Precedence climbing. As in mathematics, `-x^2` is `-(x^2)` and `^` groups from the right. */
export function parseWidgetExpr(text: string): WidgetExpr {
  const tokens = tokenizeWidgetExpr(text);
  let position = 0;
  let depth = 0;

  const peek = () => tokens[position] as WidgetToken;
  // The token type is compared too, so that a string literal '+' is not taken for an operator.
  function accept(op: string): boolean {
    const found = peek().t === 'op' && peek().v === op;
    if (found) position++;
    return found;
  }
  function expect(op: string): void {
    if (!accept(op)) throw unexpected(peek(), op);
  }
  // The depth needs no restoring after a throw, since that ends the parse and the counter belongs
  // to this one call.
  function nested(read: () => WidgetExpr): WidgetExpr {
    if (++depth > MAX_DEPTH) throw tooDeep();
    const tree = read();
    depth--;
    return tree;
  }

  function conditional(): WidgetExpr {
    const c = infix(0);
    if (!accept('?')) return c;
    const a = nested(conditional);
    expect(':');
    // Reading the last branch as a conditional lets them chain: for n = 3, `n == 1 ? 1 : n == 3 ?
    // 2 : 0` gives 2.
    return { k: 'cond', c, a, b: nested(conditional) };
  }

  function infix(loosest: number): WidgetExpr {
    let a = prefix();
    for (;;) {
      const { t, v } = peek();
      // Identifiers pass because `in` arrives as one. Any other name gets level -1 and ends the
      // expression.
      if (t !== 'op' && t !== 'id') return a;
      const level = PRECEDENCE.get(v) ?? -1;
      if (level < loosest) return a;
      position++;
      // The right side takes only tighter operators, which groups from the left: 10 - 3 + 1 is (10
      // - 3) + 1 = 8, where passing `level` would give 10 - (3 + 1) = 6.
      a = { k: 'bin', op: v, a, b: infix(level + 1) };
    }
  }

  function prefix(): WidgetExpr {
    const op = ['-', '!', '+'].find(accept);
    if (op) return { k: 'un', op, a: nested(prefix) };
    const a = primary();
    // The exponent is read by prefix, which admits a sign, as in 2^-1, and a further '^'.
    return accept('^') ? { k: 'bin', op: '^', a, b: nested(prefix) } : a;
  }

  function primary(): WidgetExpr {
    if (accept('(')) {
      const inner = nested(conditional);
      expect(')');
      return inner;
    }
    const token = peek();
    position++;
    if (token.t === 'num') return { k: 'num', v: token.v };
    if (token.t === 'str') return { k: 'str', v: token.v };
    if (token.t !== 'id' || token.v === 'in') throw unexpected(token);
    if (token.v === 'true' || token.v === 'false') return { k: 'bool', v: token.v === 'true' };
    return accept('(') ? call(token.v) : { k: 'var', n: token.v };
  }

  function call(f: string): WidgetExpr {
    const args: WidgetExpr[] = [];
    if (!accept(')')) {
      do args.push(nested(conditional));
      while (accept(','));
      expect(')');
    }
    checkCall(f, args.length);
    return { k: 'call', f, args };
  }

  const tree = conditional();
  if (peek().t !== 'end') throw unexpected(peek());
  // A chain such as 1+1+1 grows the tree in infix's loop without raising `depth`, so the height
  // has to be checked separately.
  if (!fitsIn(tree, MAX_DEPTH)) throw tooDeep();
  return tree;
}

const CACHE_SIZE = 4000;
/**
 * Callers receive the same tree object, so they must not change it. A source that fails to parse
 * is not stored and throws again each time.
 */
const parsed = new Map<string, WidgetExpr>();

/** Parses an expression as a field holds it, with or without a leading "=". Trees are cached and shared. */
export function parseWidgetSource(source: string): WidgetExpr {
  let tree = parsed.get(source);
  if (!tree) {
    tree = parseWidgetExpr(source.startsWith('=') ? source.slice(1) : source);
    if (parsed.size >= CACHE_SIZE) parsed.clear();
    parsed.set(source, tree);
  }
  return tree;
}

/** The free variables of a tree, in order of first appearance. */
export function exprVarsOf(tree: WidgetExpr): Set<string> {
  const names = new Set<string>();
  function walk(node: WidgetExpr, inSum: boolean): void {
    if (node.k === 'var' && !CONSTANTS.has(node.n) && !(inSum && node.n === 'k')) names.add(node.n);
    const isSum = node.k === 'call' && node.f === 'sum';
    // Only the third operand of sum binds k. In `sum(1, k, k)` the upper bound is still a free
    // variable.
    for (const [index, operand] of operandsOf(node).entries()) walk(operand, inSum || (isSum && index === 2));
  }
  walk(tree, false);
  return names;
}
