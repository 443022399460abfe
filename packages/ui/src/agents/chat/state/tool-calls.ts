import { appToolDecl } from '@lumivane/ai/library-tools';
import type { ToolCall, ToolOutput } from './types.ts';

const DETAIL_LENGTH = 500;
/** A file's whole content is in the model's history and in the call's diff already. */
const KEPT_ARGUMENT_LENGTH = 4000;

/** The arguments that say most about a call, best first. */
const DETAIL_ARGUMENTS = [
  'command',
  'pattern',
  'query',
  'url',
  'path',
  'title',
  'description',
  'name',
  'focus',
  'task',
  'id',
];

/** An outside shell knows the application's own tools under this prefix. */
const LENT_TO_SHELL = /^mcp__lumivane_kvr[0-9a-f]{8}__/;

const textArgument = (args: Record<string, unknown>, name: string): string | undefined => {
  const value = args[name];
  return typeof value === 'string' && value.trim() ? value : undefined;
};

/** `given` comes from a model, and may be anything. */
export function startedCall(id: string, called: string, given: unknown): ToolCall {
  const name = called.replace(LENT_TO_SHELL, '');
  const all = typeof given === 'object' && given !== null ? (given as Record<string, unknown>) : {};
  const main =
    appToolDecl(name)?.detail?.(all) ?? DETAIL_ARGUMENTS.map((argument) => textArgument(all, argument)).find(Boolean);
  const shorten = (value: unknown) =>
    typeof value === 'string' && value.length > KEPT_ARGUMENT_LENGTH
      ? `${value.slice(0, KEPT_ARGUMENT_LENGTH)}…`
      : value;
  return {
    id,
    name,
    status: 'run',
    detail: main
      ?.slice(0, DETAIL_LENGTH)
      .trim()
      .replace(/\s*\n\s*/g, ' '),
    path: /_file$|^(?:read|write|edit)$/.test(name) ? textArgument(all, 'path') : undefined,
    args: Object.fromEntries(Object.entries(all).map(([argument, value]) => [argument, shorten(value)])),
  };
}

/** Puts a call's result in the place of its live output. */
export function applyToolOutput(
  call: ToolCall,
  { output, exitCode, diff, media }: { output?: string; exitCode?: number; diff?: string; media?: string[] },
): ToolCall {
  const { live, ...kept } = call.kvr ?? {};
  const added: ToolOutput = {
    ...(output !== undefined && { out: output }),
    ...(exitCode !== undefined && { exit: exitCode }),
    ...(diff && { diff }),
    ...(media?.length && { media: [...new Set([...(kept.media ?? []), ...media])] }),
  };
  if (live === undefined && Object.keys(added).length === 0) return call;
  const kvr = { ...kept, ...added };
  return { ...call, kvr: Object.keys(kvr).length > 0 ? kvr : undefined };
}

export type ToolKind = { kind: 'mcp'; server: string } | { kind: 'mcpLazy' | 'desktop' | 'phone' | 'builtin' };

/** Who offers a tool. */
export function toolKindOf(name: string, detail = ''): ToolKind {
  const separator = detail.indexOf(' · ', 1);
  const server =
    name.startsWith('mcp__') && separator > 0 ? detail.slice(0, separator) : /^mcp__(.+?)__./.exec(name)?.[1];
  if (server) return { kind: 'mcp', server };
  if (name === 'mcp_describe' || name === 'mcp_call') return { kind: 'mcpLazy' };
  if (name.startsWith('desktop_')) return { kind: 'desktop' };
  return { kind: name.startsWith('phone_') ? 'phone' : 'builtin' };
}
