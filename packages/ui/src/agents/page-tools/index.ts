/*
 * Tools that the main process has this page run. Nothing here loads any of them, so a `register.ts` may import it.
 */
import type { ToolReply } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { cleanErrorText } from '../../frame/app/index.ts';

export interface PageToolCall {
  /** The conversation that calls. */
  key: string;
  name: string;
  args: Record<string, unknown>;
}

const families: { names: RegExp; run: (call: PageToolCall) => ToolReply | Promise<ToolReply> }[] = [];

/** Offers the tools whose names match. What `run` throws becomes the failed reply. */
export function registerPageTools(names: RegExp, run: (call: PageToolCall) => ToolReply | Promise<ToolReply>): void {
  families.push({ names, run });
}

/** Never fails. */
export async function runPageTool(key: string, name: string, args: unknown): Promise<ToolReply> {
  try {
    const family = families.find(({ names }) => names.test(name));
    if (!family) throw new Error(mt(`没有这个工具：${name}`, `There is no such tool: ${name}`));
    return await family.run({ key, name, args: (args ?? {}) as Record<string, unknown> });
  } catch (error) {
    return { ok: false, error: cleanErrorText(error) };
  }
}
