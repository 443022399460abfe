// What an MCP server asks through Codex: leave to run a tool, or a small form.
import { asText } from '@lumivane/ai/guard';
import { allowedValues, optionsOf } from '@lumivane/ai/server-forms';
import type { AskAnswers, AskQ, AskReq } from '@lumivane/core/channels';
import { type JsonRecord, recordOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { LUMIVANE_MCP_SERVER } from '../mcp-name/index.ts';

/**
 * `toolCard` puts its one question under this key, and `toolDecision` reads the answer from it.
 */
export const APPROVE_KEY = 'decision';

const FORM_MODES = ['', 'form', 'openai/form', 'openaiForm'];
const MAX_FIELDS = 8;
const MAX_VALUES = 12;
const MAX_FIELD_LENGTH = 500;

/**
 * `req` is what the user gets to see. `convert` turns the answers to it back into values under the
 * server's own field names.
 */
export type ElicitCard =
  /** `key` stands for this tool of this server, in what a chat has allowed. */
  | { kind: 'tool'; server: string; tool: string; input: JsonRecord; key: string; req: AskReq }
  | { kind: 'form'; req: AskReq; convert(answers: AskAnswers): Record<string, string | boolean> }
  | { kind: 'unsupported'; why: string };

interface Field {
  question: AskQ;
  convert(answer: string): string | boolean;
}

/**
 * `JSON.stringify` gives undefined for a function, hence the `??`, and throws on a circular value
 * or a bigint, which ends in the catch.
 */
function textOf(value: unknown): string {
  try {
    return typeof value === 'string' ? value : (JSON.stringify(value, null, 1) ?? String(value));
  } catch {
    return String(value);
  }
}

/** A tool's arguments, each whole. */
function paramsText(params: unknown): string {
  // Without arguments this part is filtered out in `toolCard`, and the detail is the line with
  // server and tool alone.
  if (params === null || params === undefined) return '';
  if (typeof params !== 'object') return textOf(params);
  return Object.entries(params)
    .map(([key, value]) => `${key}: ${textOf(value)}`)
    .join('\n');
}

function toolCard(server: string, meta: JsonRecord): ElicitCard {
  const tool = asText(meta.tool_name) || '?';
  const question = tx('允许 {v0} 服务器运行工具「{v1}」吗？', {
    v0: server === LUMIVANE_MCP_SERVER ? 'Lumivane' : server,
    v1: tool,
  });
  const req: AskReq = {
    kind: 'approval',
    title: tx('Codex 要用 MCP 工具'),
    detail: [`${server} · ${tool}`, paramsText(meta.tool_params)].filter(Boolean).join('\n'),
    questions: [{ key: APPROVE_KEY, question, options: optionsOf(tx('允许'), tx('本对话允许'), tx('拒绝')) }],
  };
  // The NUL keeps the two names apart: plainly joined, `a` with `bc` and `ab` with `c` would give
  // the same key.
  return { kind: 'tool', server, tool, input: recordOf(meta.tool_params), key: `${server}\0${tool}`, req };
}

/** By position, so that a card keeps its meaning when the language changes under it. */
export function toolDecision(req: AskReq, answers: AskAnswers | null): 'allow' | 'session' | 'deny' | 'cancel' {
  if (!answers) return 'cancel';
  // An answer that matches no label gives -1 and counts as a refusal, just like the third option
  // at position 2.
  const position = req.questions[0]?.options?.findIndex(({ label }) => label === answers[APPROVE_KEY]);
  return position === 0 ? 'allow' : position === 1 ? 'session' : 'deny';
}

/**
 * Undefined stands for a field that cannot be asked, and makes `elicitationCard` refuse the whole
 * form.
 */
function fieldOf(key: string, schema: JsonRecord): Field | undefined {
  const question = [asText(schema.title) || key, asText(schema.description)].filter(Boolean).join('\n');
  if (schema.type === 'boolean') {
    const yes = tx('是的');
    // `convert` compares with the label as it was when the card was made, so a later change of
    // language does not turn a yes into a no.
    return { question: { key, question, options: optionsOf(yes, tx('不是')) }, convert: (answer) => answer === yes };
  }
  if (schema.type !== 'string') return undefined;
  const values = allowedValues(schema);
  if (values.length > 0 && values.length <= MAX_VALUES) {
    return {
      question: { key, question, options: values.map(({ label }) => ({ label })) },
      // The card shows labels, while the server expects values: `Large` goes back as `l`. A text
      // that is no label is passed on unchanged.
      convert: (answer) => values.find(({ label }) => label === answer)?.value ?? answer,
    };
  }
  if (schema.format || (typeof schema.maxLength === 'number' && schema.maxLength > MAX_FIELD_LENGTH)) return undefined;
  return { question: { key, question, other: true }, convert: (answer) => answer };
}

export function elicitationCard(input: unknown): ElicitCard {
  const params = recordOf(input);
  const server = asText(params.serverName) || 'MCP';
  const meta = recordOf(params._meta);
  // Comes before the checks of the mode, so a tool call gets its card whatever `mode` says.
  if (meta.codex_approval_kind === 'mcp_tool_call') return toolCard(server, meta);

  const refuse = (why: string): ElicitCard => ({ kind: 'unsupported', why });
  const mode = asText(params.mode);
  if (mode === 'url') return refuse(tx('{v0} 要你打开一个网页，Lumivane 不支持，已拒绝', { v0: server }));
  if (!FORM_MODES.includes(mode)) return refuse(tx('{v0} 的请求形式不支持，已拒绝', { v0: server }));
  const schemas = Object.entries(recordOf(recordOf(params.requestedSchema).properties));
  if (schemas.length === 0 || schemas.length > MAX_FIELDS)
    return refuse(tx('{v0} 的表单我不认识，已拒绝', { v0: server }));
  // Fields that cannot be asked vanish here, so a shorter list reveals them: of two schemas with
  // one unsupported, one field is left and the form is refused.
  const fields = schemas.flatMap(([key, schema]) => fieldOf(key, recordOf(schema)) ?? []);
  if (fields.length < schemas.length) return refuse(tx('{v0} 的表单里有不支持的项，已拒绝', { v0: server }));

  const detail = asText(params.message);
  const questions = fields.map(({ question }) => question);
  return {
    kind: 'form',
    req: { kind: 'question', title: tx('{v0} 想问你', { v0: server }), ...(detail && { detail }), questions },
    // Goes by the fields and not by the answers: one that belongs to no field is dropped, and a
    // field left without one still gets an entry.
    convert: (answers) =>
      Object.fromEntries(fields.map(({ question: { key }, convert }) => [key, convert(asText(answers[key]))])),
  };
}
