import { getLang, LANGS } from '@lumivane/core/i18n';
import { roughTokens } from '../messages/index.ts';
import { type Decl, declTokens } from './context.ts';
import { type SystemPlanInput, type SystemSection, systemSections, type ToolGroup, toolGroups } from './plan.ts';

/** Each text brings its own leading blank lines, and is empty when it has nothing to say. */
export type SectionTexts = Partial<Record<SystemSection, string>>;

/** The whole system prompt. Nothing may be added to it, or the context panel and the estimates would be wrong. */
export const assembleSystem = (plan: SystemPlanInput, texts: SectionTexts): string =>
  systemSections(plan)
    .map((section) => texts[section] ?? '')
    .join('');

export async function assembleTools<Tool>(
  plan: SystemPlanInput,
  toolsOf: (group: ToolGroup, before: readonly Tool[]) => Tool[] | Promise<Tool[]>,
): Promise<Tool[]> {
  const tools: Tool[] = [];
  for (const group of toolGroups(plan)) tools.push(...(await toolsOf(group, tools)));
  return tools;
}

/** What every request carries besides the conversation. A group gives its declarations, or their tokens if known. */
export function fixedTokens(plan: SystemPlanInput, texts: SectionTexts, sizeOf: (group: ToolGroup) => Decl[] | number) {
  const system = roughTokens(assembleSystem(plan, texts));
  const tools = toolGroups(plan)
    .map((group) => sizeOf(group))
    .flatMap((size) => (typeof size === 'number' ? size : size.map(declTokens)))
    .reduce((sum, tokens) => sum + tokens, 0);
  return { system, tools, total: system + tools };
}

export function langLine(): string {
  const lang = getLang();
  if (lang === 'zh') return '';
  const name = LANGS.find(({ id }) => id === lang)?.name ?? lang;
  return `\n\nThe user's interface language is ${name}. Unless the user asks in another language, write your answers and the explanations between tool calls in ${name}.`;
}
