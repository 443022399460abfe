/*
 * Checks that server lines keep to their budget.
 */
import { expect, it } from 'vitest';
import { mcpSummaryLines } from './summary-lines.ts';

it('lists what fits of each server, and at least one name', () => {
  const tool = (server: string, name: string) => ({ server, name: `mcp__${server}__${name}` });
  const tools = [tool('a', 'one'), tool('b', 'a_very_long_name'), tool('a', 'two'), tool('b', 'x')];
  // Each name costs its length plus 2: `one` and `two` reach exactly 10, while the long name stays
  // only because it comes first.
  expect(mcpSummaryLines(tools, 10)).toBe(
    '- a (2): one, two\n- b (2): a_very_long_name …另有 1 个，用 mcp_describe 列出全部',
  );
});
