// Each guide is written once with both languages side by side, so that the twins cannot drift apart.
import { mt } from '@lumivane/core/i18n';

type Twin = readonly [chinese: string, english: string];

export const heading = (chinese: string, english: string): string =>
  mt(`# 组件规范 · ${chinese}`, `# Widget guide · ${english}`);

export const section = (chinese: string, english: string): string => `## ${mt(chinese, english)}`;

export const rules = (...twins: Twin[]): string => twins.map((twin) => `- ${mt(...twin)}`).join('\n');

export const fenced = (language: string, code: string): string => `\`\`\`${language}\n${code}\n\`\`\``;

/** Stands in a reference sample for what is left out. */
export const OMITTED = '…';

const LINE_WIDTH = 170;

function printed(value: unknown, indent: string): string {
  if (value === OMITTED) return OMITTED;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  const isList = Array.isArray(value);
  const inner = `${indent} `;
  const members = Object.entries(value).map(([key, member]) => (isList ? '' : `"${key}":`) + printed(member, inner));
  const oneLine = members.join(',');
  const body = oneLine.length <= LINE_WIDTH ? oneLine : `\n${inner}${members.join(`,\n${inner}`)}`;
  return isList ? `[${body}]` : `{${body}}`;
}

/** Compact JSON: a model copies the form, and pays for every blank. */
export const sample = (value: object): string => fenced('json', printed(value, ''));
