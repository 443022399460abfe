import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { NAMES } from '../../packages/tessik-engine/src/document/edit.ts';
import type { Texts } from './packs.ts';

const engine = fileURLToPath(new URL('../../packages/tessik-engine/src', import.meta.url));

const REFUSAL = /\b(?:refusal\(\s*[\w.']+,|this\.text\()\s*('[^']*'|`[^`]*`),\s*('[^']*'|"[^"]*"|`[^`]*`)/g;

/** A literal's text; what it fills in is called a, b and so on. */
function textOf(literal: string): string {
  let filled = 0;
  return literal.slice(1, -1).replace(/\$\{[^{}]*\}/g, () => `{${String.fromCharCode(97 + filled++)}}`);
}

/** Why the music engine refuses something, as `fromEnglish` looks it up. */
export function musicRefusals(): Texts {
  const sources = globSync('**/*.ts', { cwd: engine }).filter((file) => !file.endsWith('.test.ts'));
  const calls = sources.sort().flatMap((file) => [...readFileSync(join(engine, file), 'utf8').matchAll(REFUSAL)]);
  const pairs = calls.map(([, zh, en]) => [textOf(zh!), textOf(en!)]);
  // What a thing is called can't be filled into a sentence of another language.
  pairs.push(...Object.values(NAMES).map(([zh, en]) => [`${zh}不存在：{a}`, `There is no such ${en}: {a}`]));
  return Object.fromEntries(pairs.flatMap(([zh, en]) => (/\$|\\/.test(zh! + en!) ? [] : [[`${zh}⟨${en}⟩`, en]])));
}
