/*
 * Builds the default shell adapters: two have factories of their own, the others come from ACP
 * specs through one shared factory.
 */
import { join } from 'node:path';
import { AGY_SPEC, CURSOR_SPEC, createAcpAdapter, createAcpMemory, DEEPSEEK_SPEC } from '../acp/index.ts';
import type { ShellAdapter } from '../adapter/index.ts';
import { metaOf } from '../catalog/index.ts';
import { createClaudeAdapter } from '../claude/index.ts';
import { createCodexAdapter } from '../codex/index.ts';

/** `folder` is the hub's own. */
export function createDefaultAdapters(folder: string): ShellAdapter[] {
  // One memory, and so one file, serves the adapters of all three specs.
  const memory = createAcpMemory(join(folder, 'acp-models.json'));
  return [
    createClaudeAdapter(metaOf('claude')!),
    createCodexAdapter(metaOf('codex')!),
    ...[AGY_SPEC, DEEPSEEK_SPEC, CURSOR_SPEC].map((spec) => createAcpAdapter(metaOf(spec.id)!, spec, memory)),
  ];
}
