import { tx } from '@lumivane/core/i18n';
import type { PermAction } from './actions/action.ts';
import { asText } from './levels.ts';

type Input = Record<string, unknown>;

const records = (value: unknown): Input[] => (Array.isArray(value) ? value.map((item) => item ?? {}) : []);

const FIELDS: Record<string, (text: string) => string> = {
  quote: (text) => tx('原句：{text}', { text }),
  source: (text) => tx('原文：{text}', { text }),
  page: (text) => tx('页：{text}', { text }),
  tags: (text) => tx('标签：{text}', { text }),
  color: (text) => tx('颜色：{text}', { text }),
};

/** What a card gets besides its words, and whatever stands in a field of another kind than expected. */
function otherFields(card: Input): string[] {
  const isTold = (name: string, value: unknown) =>
    name === 'children'
      ? Array.isArray(value)
      : ['title', 'excerpt', 'note'].includes(name) && typeof value === 'string';
  return Object.entries(card).flatMap(([name, value]) => {
    if (isTold(name, value) || value === undefined || (name === 'quote' && value === card.excerpt)) return [];
    const isList = Array.isArray(value) && value.every((item) => typeof item === 'string');
    const text = isList ? value.join(', ') : typeof value === 'string' ? value : JSON.stringify(value);
    return (FIELDS[name]?.(text) ?? `${name}: ${text}`).split('\n');
  });
}

/** The cards that a call would add, as an indented list that leaves nothing out. */
export function cardListText(cards: unknown, depth = 0): string {
  const indent = '  '.repeat(depth);
  return records(cards)
    .flatMap((card) => {
      const [excerpt, note] = [card.excerpt, card.note].map((text) => asText(text).trim());
      const body = [
        ...(excerpt ? excerpt.split('\n') : []),
        ...(note ? tx('笔记：{note}', { note }).split('\n') : []),
        ...otherFields(card),
      ];
      return [
        `${indent}- ${asText(card.title).trim() || tx('（无标题）')}`,
        ...body.map((line) => `${indent}  ${line}`),
        cardListText(card.children, depth + 1),
      ];
    })
    .filter(Boolean)
    .join('\n');
}

/** What `app_import_source` will write. */
export function importText(input: Input): string {
  const n = records(input.paths).length;
  const values = { n, path: asText(input.path), set: asText(input.set), folder: asText(input.folder) };
  if (!values.folder)
    return n > 0 ? tx('把 {n} 份文件导入集合「{set}」', values) : tx('把 {path} 导入集合「{set}」', values);
  return n > 0
    ? tx('把 {n} 份文件导入集合「{set}」的「{folder}」文件夹', values)
    : tx('把 {path} 导入集合「{set}」的「{folder}」文件夹', values);
}

/** What `app_relate` will write. */
export function relationText(input: Input): string {
  const labels = new Map([
    ['add', tx('连')],
    ['remove', tx('去掉')],
    ['change', tx('换种类')],
    ['flip', tx('换方向')],
    ['set_stage', tx('设阶段')],
    ['new_relation_card', tx('新建关系卡片')],
    ['person', tx('人物属性')],
  ]);
  const kinds = Map.groupBy(records(input.ops), (op) => asText(op.op) || '?');
  const list = [...kinds].map(([kind, ops]) => `${labels.get(kind) ?? kind} ${ops.length}`).join(tx('、'));
  return tx('改关系：{list}', { list: list || tx('（空）') });
}

function browserDetail(tool: string, input: Input, { target = {}, about }: PermAction): string {
  const { url, element } = target;
  const lines = url ? [url] : [];
  if (element)
    lines.push(tool === 'browser_press' ? tx('按键：{key}', { key: element }) : tx('元素：{name}', { name: element }));
  if (about) lines.push(about);
  if (tool === 'browser_type') {
    lines.push('', tx('要填的内容：'), asText(input.text));
    if (input.append === true) lines.push(tx('接在原来的内容后面'));
    if (input.submit === true) lines.push(tx('填完按回车'));
  }
  return lines.join('\n').trim();
}

/** The card's texts for a browser action, or for a library tool with the `write` text of its declaration. */
export function approvalDetail(
  tool: string,
  input: Input,
  action?: PermAction,
  write?: (input: Input) => string | undefined,
): { title?: string; detail?: string } | undefined {
  if (action && /^browser_(click|type|press)$/.test(tool)) return { detail: browserDetail(tool, input, action) };
  const title = write?.(input);
  if (!title) return undefined;
  return tool === 'app_add_cards' ? { title, detail: cardListText(input.cards) } : { title };
}
