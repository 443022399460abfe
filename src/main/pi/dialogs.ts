// Extensions speak through dialogs and notices. So does our bridge, under two titles of its own.
import { stripVTControlCharacters as plain } from 'node:util';
import { errorText } from '@lumivane/ai/subagents';
import type { ExtensionEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { PiTool } from './launch.ts';
import type { PiRecord } from './process.ts';

/** A call of one of Pi's own file and command tools. */
export interface PiCall {
  id: string;
  tool: string;
  input: Record<string, unknown>;
}

export interface DialogHooks {
  /** Resolves when the call may run; fails with the reason for the model. */
  gate(call: PiCall, signal: AbortSignal): Promise<void>;
  approve(card: { tool: string; title: string; detail: string }, signal: AbortSignal): Promise<boolean>;
  /** Null when cancelled. */
  ask(
    question: { title: string; detail: string; options?: string[]; input?: { initial?: string; placeholder?: string } },
    signal: AbortSignal,
  ): Promise<string | null>;
}

/**
 * Requests under these two titles carry JSON in their placeholder and are answered by code, not
 * put to the user as a question.
 */
const APPROVAL = 'lumivane:approval';
const TOOL = 'lumivane:tool';

/**
 * These methods wait for an answer, so each needs one even when no turn is running.
 */
export const isDialog = ({ method }: PiRecord): boolean => ['confirm', 'select', 'input', 'editor'].includes(method);

/**
 * Gives undefined for a method that has nothing to display, dialogs included. Terminal control
 * codes are stripped from notices, status lines and widgets, and a missing text or list becomes an
 * empty one.
 */
export function displayOf(request: PiRecord): ExtensionEvent | undefined {
  const { method, statusKey, statusText, widgetKey, widgetLines, text, message } = request;
  if (method === 'notify') return { type: 'ext_notify', text: plain(message ?? '') };
  if (method === 'setStatus') return { type: 'ext_status', key: statusKey, text: plain(statusText ?? '') };
  if (method === 'setWidget') return { type: 'ext_widget', key: widgetKey, lines: (widgetLines ?? []).map(plain) };
  return method === 'set_editor_text' ? { type: 'ext_editor', text: text ?? '' } : undefined;
}

/** An extension's own failure, after which Pi goes on. A command is named as it is typed. */
export const failureText = ({ extensionPath, error }: PiRecord): string =>
  tx('插件出错了：{path}：{reason}', {
    path: String(extensionPath).replace(/^command:/, '/'),
    reason: plain(String(error)),
  });

/** Only the empty text allows. */
async function approval(placeholder: string, hooks: DialogHooks, signal: AbortSignal): Promise<string> {
  // Parsing happens inside the try as well, so a malformed request is denied just like one that
  // the gate rejects.
  try {
    const { id, tool, input } = JSON.parse(placeholder);
    await hooks.gate({ id, tool, input: Object(input) }, signal);
    return '';
  } catch (error) {
    // The fallback matters: an error with an empty text would otherwise return '' and so allow the
    // call.
    return errorText(error) || 'The user denied this operation';
  }
}

/**
 * Failures come back as an `error` field instead of a rejection, so a bad placeholder, an unknown
 * name or a tool that throws still yields a reply.
 */
async function runTool(placeholder: string, tools: PiTool[], signal: AbortSignal): Promise<object> {
  try {
    const { name, args } = JSON.parse(placeholder);
    const tool = tools.find((tool) => tool.name === name);
    return tool ? { content: await tool.run(args, signal) } : { error: `unknown tool ${name}` };
  } catch (error) {
    return { error: errorText(error) };
  }
}

/**
 * Returns just the body of the reply, without the request's id. The method is tested before the
 * titles, so a `confirm` goes to `approve` whatever its title says.
 */
export async function answerDialog(request: PiRecord, hooks: DialogHooks, tools: PiTool[], signal: AbortSignal) {
  const { method, title, placeholder, message = '', options, prefill: initial } = request;
  if (method === 'confirm') return { confirmed: await hooks.approve({ tool: 'pi', title, detail: message }, signal) };
  if (title === APPROVAL) return { value: await approval(placeholder, hooks, signal) };
  if (title === TOOL) return { value: JSON.stringify(await runTool(placeholder, tools, signal)) };
  // Both `input` and `editor` take the second form, where the request's prefill becomes the
  // initial text.
  const form = method === 'select' ? { options } : { input: { initial, placeholder } };
  const value = await hooks.ask({ title: plain(title), detail: '', ...form }, signal);
  // Compared with null because an empty string is a real answer: submitting nothing gives { value:
  // '' }, while closing the dialog gives { cancelled: true }.
  return value === null ? { cancelled: true } : { value };
}
