/*
 * Checks the two things the print fonts offer: the patch that changes a font's embedding
 * permission, and the style sheet built from the patched fonts.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { expect, test } from 'vitest';
import { loadPrintFonts } from './index.ts';

const { mathPrintCss, patchFontEmbedding } = await loadPrintFonts();

test('a patched font differs from the original only in its embedding permission', () => {
  const file = createRequire(import.meta.url).resolve('katex/dist/fonts/KaTeX_Size1-Regular.ttf');
  const original = readFileSync(file);
  const url = patchFontEmbedding(`data:application/octet-stream;base64,${original.toString('base64')}`);
  const patched = Buffer.from(url.split(',')[1] as string, 'base64');
  // The first "OS/2" in the file is its entry in the table directory, which stands before the
  // table data. Eight bytes into that entry is the table's offset, and eight bytes into the table
  // is the permission.
  const record = original.indexOf('OS/2');
  const permission = original.readUInt32BE(record + 8) + 8;
  expect(patched.readUInt16BE(permission)).toBe(2);
  original.writeUInt16BE(2, permission);
  expect(patched.equals(original)).toBe(true);
});

test('the print style sheet names each face as formulas ask for it', () => {
  const rules = mathPrintCss().split('\n');
  expect(rules).toHaveLength(20);
  const start = (family: string) =>
    rules.filter((rule) => rule.includes(`"KaTeX_${family}"`)).map((rule) => rule.slice(0, 90));
  // Index 1 is Main-BoldItalic, the second Main face in the list.
  expect(start('Main')[1]).toContain('font-style:italic;font-weight:700;src:url(data:font/t');
  expect(start('Size1')[0]).toContain('font-style:normal;font-weight:400');
});
