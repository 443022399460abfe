/*
 * Pins down the titles, depths and offsets that `codeOutline` gives for Python, and which single
 * C++ lines count as definitions.
 */
import { expect, test } from 'vitest';
import { codeOutline } from './outline.ts';

test('Python definitions get their depth and the place of their first sign', () => {
  // Eight spaces and two tabs both give depth 2; sixteen spaces would give 4 but are capped at 3.
  // `default` must not pass for `def`.
  const code =
    'class A:\r\n        def b(self):\r\n\t\tasync def 名():\r\n                def d(): pass\r\ndefault = 1';
  const entries = codeOutline(code, 'python');
  expect(entries.map(({ title, depth }) => `${depth} ${title}`)).toEqual(['0 class A', '2 b()', '2 名()', '3 d()']);
  // Offsets count each line break as one sign, so the text needs the same before slicing.
  expect(code.replaceAll('\r\n', '\n').slice(entries[2]!.at)).toMatch(/^async def/);
  expect(codeOutline(code, 'ruby')).toEqual([]);
});

test.each([
  ['int main(int argc, char** argv) {', 'main()'],
  ['template <class T> const T &Box::get() const noexcept', 'Box::get()'],
  ['static struct node *make(struct list *l)', 'make()'],
  ['struct node *make(int size) {', 'make()'],
  ['enum class Side : int {', 'enum class Side'],
  ['class Cat: public Animal', 'class Cat'],
  ['else if (ready) {', undefined],
  ['int declared(void);', undefined],
  ['struct forward;', undefined],
  [' * calls close(fd)', undefined],
])('in C++, %s gives %s', (line, title) => {
  expect(codeOutline(line, 'cpp')[0]?.title).toBe(title);
});
