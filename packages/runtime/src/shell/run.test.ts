/*
 * Checks that `quoted` doubles straight and curly single quotes alike.
 */
import { expect, it } from 'vitest';
import { quoted } from './run.ts';

it('lets no file name end the text that PowerShell is given', () => {
  expect(quoted("a'b’; calc; ‘")).toBe("'a''b’’; calc; ‘‘'");
});
