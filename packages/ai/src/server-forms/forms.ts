/*
 * Turns the schema of a server's form into questions for the user, and the answers back into the
 * content for that server. Each property becomes a field that pairs its question with the function
 * that reads the answer, so both rest on the same labels and limits. The user sees and picks
 * labels, while the server gets the values behind them. Reading goes field by field and stops at
 * the first answer that does not fit, with a hint on how to write it. Apart from this, a request
 * for a mere yes is summed up as lines of text.
 */
import type { AskAnswers, AskQ, AskReq } from '@lumivane/core/channels';
import { type JsonRecord, listOf, recordOf, recordsOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { asText } from '../guard/index.ts';

type Value = string | number | boolean | string[];

interface Field {
  question: AskQ;
  /** Undefined for an answer that is not of the field's kind. */
  read(answer: string | string[]): Value | undefined;
  /** How an answer must be written, for one that was not. */
  form?: string;
}

export interface ServerForm {
  req: AskReq;
  /** The content for the server, or what the user must put right. */
  read(answers: AskAnswers): { content: Record<string, Value> } | { problem: string };
}

export const optionsOf = (...labels: string[]) => labels.map((label) => ({ label }));

/**
 * The choices come from enum, with enumNames matched by position, or else from the const and title
 * of each oneOf entry. Values that are not strings are dropped, and a choice without a name is
 * shown as its value.
 */
export function allowedValues(schema: JsonRecord): { value: string; label: string }[] {
  const named = Array.isArray(schema.enum)
    ? schema.enum.map((value, at) => [value, listOf(schema.enumNames)[at]])
    : recordsOf(schema.oneOf).map((entry) => [entry.const, entry.title]);
  return named.flatMap(([value, name]) => (typeof value === 'string' ? { value, label: asText(name) || value } : []));
}

/**
 * Date.parse also takes other spellings, so the pattern settles the shape, and the parse then
 * turns down a month 13.
 */
const isDate = (text: string) => /^\d{4}-\d\d-\d\d$/.test(text) && !Number.isNaN(Date.parse(text));

/**
 * Keyed by the schema's format. The hint is a function so that it is worded in the language in use
 * when a form is built, not when the module loads.
 */
const formats = new Map<unknown, { fits(text: string): boolean; form: () => string }>([
  ['email', { fits: (text) => /^[^\s@]+@[^\s@]+$/.test(text), form: () => tx('邮箱地址') }],
  ['uri', { fits: URL.canParse, form: () => tx('完整的网址，如 https://example.com') }],
  ['date', { fits: isDate, form: () => 'YYYY-MM-DD' }],
  [
    'date-time',
    {
      fits: (text) => /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|[+-]\d\d:\d\d)$/i.test(text),
      form: () => 'YYYY-MM-DDTHH:MM:SSZ',
    },
  ],
]);

function textField(schema: JsonRecord): Omit<Field, 'question'> {
  const { minLength = 0, maxLength = Number.POSITIVE_INFINITY } = schema as Record<string, number>;
  // A format not in the table is not checked: the text then has to keep the lengths alone, and the
  // hint names these.
  const format = formats.get(schema.format);
  const fits = (text: string) => text.length >= minLength && text.length <= maxLength && (format?.fits(text) ?? true);
  return {
    read: (answer) => (fits(asText(answer)) ? asText(answer) : undefined),
    form: format?.form() ?? tx('长度在 {least} 到 {most} 个字之间', { least: minLength, most: maxLength }),
  };
}

function numberField({ type, minimum, maximum }: JsonRecord): Omit<Field, 'question'> {
  // An absent limit becomes an infinity, so one comparison serves for all cases. The hint below
  // looks at the raw limits and names only those that were given.
  const [least, most] = [Number(minimum ?? Number.NEGATIVE_INFINITY), Number(maximum ?? Number.POSITIVE_INFINITY)];
  const fits = (value: number) => value >= least && value <= most && (type === 'number' || Number.isInteger(value));
  const kind = type === 'integer' ? tx('整数') : tx('数字');
  return {
    // Number('') is 0, so an empty answer has to be turned down before it is converted. Text such
    // as 'two' becomes NaN, which fails every comparison.
    read: (answer) => (asText(answer).trim() && fits(Number(answer)) ? Number(answer) : undefined),
    form: [kind, minimum !== undefined && `≥ ${least}`, maximum !== undefined && `≤ ${most}`].filter(Boolean).join(' '),
  };
}

/** Undefined for a kind of field that the card can't ask for. */
function fieldOf(key: string, schema: JsonRecord, optional: boolean): Field | undefined {
  const { type, default: initial } = schema;
  const question = [asText(schema.title) || key, asText(schema.description)].filter(Boolean).join('\n');
  const asked = { key, question, ...(optional && { optional }) };
  if (type === 'boolean') {
    // The labels are fixed here and read compares with the same string, so a change of language
    // between question and answer does not turn a yes into a no.
    const [yes, no] = [tx('是的'), tx('不是')];
    const preset = typeof initial === 'boolean' && { initial: initial ? yes : no };
    return { question: { ...asked, ...preset, options: optionsOf(yes, no) }, read: (answer) => answer === yes };
  }
  if (type === 'number' || type === 'integer') {
    const preset = typeof initial === 'number' && { initial: String(initial) };
    return { question: { ...asked, ...preset, other: true }, ...numberField(schema) };
  }

  const items = recordOf(schema.items);
  // The choices of an array stand in its items, where anyOf may take the place of oneOf. Single
  // choices stand in the schema itself.
  const values = allowedValues(type === 'array' ? { ...items, oneOf: items.oneOf ?? items.anyOf } : schema);
  const labelOf = (wanted: unknown) => values.find(({ value }) => value === wanted)?.label;
  const chosen = (wanted: unknown) => values.find(({ label }) => label === wanted)?.value;
  const options = values.map(({ label }) => ({ label }));
  if (type === 'array' && values.length > 0) {
    const labels = listOf(initial).flatMap((value) => labelOf(value) ?? []);
    return {
      question: { ...asked, options, multi: true, ...(labels.length > 0 && { initial: labels }) },
      // The answer may be one label or a list of them, and flat makes a list of either. On tue
      // thus becomes ['tue'].
      read: (answer) => [answer].flat().flatMap((label) => chosen(label) ?? []),
    };
  }
  if (type !== 'string') return undefined;
  // A string with choices must match one of their labels, and its read gives undefined for other
  // text. Without choices it falls through to a free text field.
  if (values.length > 0) {
    const label = labelOf(initial);
    return { question: { ...asked, options, ...(label && { initial: label }) }, read: chosen };
  }
  const preset = typeof initial === 'string' && { initial };
  return { question: { ...asked, ...preset, other: true }, ...textField(schema) };
}

/** Null for a form with a required field that the card can't ask for. */
export function serverForm(server: string, message: string, schema: unknown): ServerForm | null {
  const { properties, required } = recordOf(schema);
  const isRequired = (key: string) => listOf(required).includes(key);
  const schemas = Object.entries(recordOf(properties));
  const fields = schemas.flatMap(([key, each]) => fieldOf(key, recordOf(each), !isRequired(key)) ?? []);
  // Fields that can't be asked for have been dropped from the list by now. An optional one is
  // simply not asked, but a required one rules out the whole form.
  const missing = schemas.some(([key]) => isRequired(key) && !fields.some(({ question }) => question.key === key));
  if (missing || fields.length === 0) return null;
  return {
    req: {
      title: tx('{v0} 想问你', { v0: server }),
      detail: message,
      questions: fields.map(({ question }) => question),
    },
    read(answers) {
      const content: [string, Value][] = [];
      for (const { question, read, form } of fields) {
        const answer = answers[question.key];
        // A question without an answer leaves its key out of the content.
        if (answer === undefined) continue;
        const value = read(answer);
        if (value === undefined) {
          // The question holds the title and, after a line break, the description. Only the title
          // belongs in the hint.
          const name = question.question.split('\n', 1)[0]!;
          return { problem: tx('「{name}」要写成：{form}', { name, form: form ?? '' }) };
        }
        content.push([question.key, value]);
      }
      return { content: Object.fromEntries(content) };
    },
  };
}

/** What a server that asks for a mere yes tells about it. */
export function requestDetail(request: { message: string; meta: JsonRecord }): string {
  const { message, meta } = request;
  const { tool_params_display: params, tool_name: name, riskLevel: risk, subtitle } = meta;
  // JSON.stringify gives undefined for undefined, so null and undefined are shown as an empty pair
  // of quotes instead.
  const shown = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value ?? ''));
  const levels = new Map<unknown, string>([
    ['low', tx('低')],
    ['medium', tx('中')],
    ['high', tx('高')],
  ]);
  // Parts that the request does not have are falsy here and are filtered out. A risk level outside
  // the table is shown as it came, and with no lines at all the message stands in.
  const lines = [
    ...recordsOf(params).map((each) =>
      tx('{name}：{value}', { name: shown(each.display_name ?? each.name), value: shown(each.value) }),
    ),
    name && tx('操作：{name}', { name: shown(name) }),
    risk && tx('风险：{level}', { level: levels.get(risk) ?? shown(risk) }),
    subtitle && shown(subtitle),
  ];
  return lines.filter(Boolean).join('\n') || message;
}
