/*
 * Serves the two widget tools, one handing out guide text and one showing a widget, both through
 * `runWidgetTool`. A show call is validated first, then held against the conversation's caps, and
 * is recorded in the shared `widgetLedger` once it has passed. The history decides whether a guide
 * module is sent in full or replaced by a short note. `widgetAgentTools` puts the same path behind
 * the agent loop and validates the arguments of a show call before they reach it.
 */
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { isRecord } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { textOf } from '../messages/index.ts';
import { text, texts } from '../tool-schema/index.ts';
import { checkShowWidgetArgs, READ_WIDGET_GUIDE, SHOW_WIDGET } from '../widgets/index.ts';
import { type GuideModule, WIDGET_GUIDE_MODULES, widgetGuideText } from './guides/modules.ts';
import { type History, sizeOfArguments, type WidgetUsage, widgetLedger } from './ledger.ts';

const MAX_WIDGETS = 30;
const MAX_BYTES = 2 * 1024 * 1024;

/** The whole text must be there: what compaction has cut short counts as unread. */
function isInContext(module: GuideModule, history: History = []): boolean {
  const guide = widgetGuideText(module);
  // Looks at tool results alone, so a guide quoted by the user or the model does not count. With
  // no history the answer is false and the guide is sent in full.
  return history.some((message) => message.role === 'toolResult' && textOf(message).includes(guide));
}

const coreInContext = (history: History): boolean => isInContext('core', history);

/**
 * Accepts one name or a list, since `flat` brings both to a list. The set keeps the first of each
 * name in the order asked, and unknown names drop out: `['chart', 'nope', 'core', 'chart']` gives
 * `['chart', 'core']`. Arguments of the wrong shape give an empty list, not an error.
 */
function modulesOf(args: unknown): GuideModule[] {
  const named: unknown[] = isRecord(args) ? [args.modules].flat() : [];
  return [...new Set(named)].flatMap((name) => WIDGET_GUIDE_MODULES.find((module) => module === name) ?? []);
}

function readWidgetGuide(args: unknown, history: History): string {
  const modules = modulesOf(args);
  if (modules.length === 0) {
    const all = WIDGET_GUIDE_MODULES.join(' / ');
    throw new Error(mt(`modules 要写 ${all} 里的一个或几个`, `modules must list one or more of ${all}`));
  }
  // The note takes the place of the module's text, so the answer still has one part for each
  // module asked for.
  const alreadyRead = (module: string) => mt(`（${module} 已读过，见前文）`, `(${module} was already read above)`);
  return modules
    .map((module) => (isInContext(module, history) ? alreadyRead(module) : widgetGuideText(module)))
    .join('\n\n---\n\n');
}

/**
 * Returns the validator's result, counts included, or throws one message listing all its errors so
 * the model can mend them in one go. The advice to read the guide is added only while core is out
 * of context.
 */
function validWidget(args: unknown, readCore: boolean) {
  const result = checkShowWidgetArgs(args);
  if (result.ok) return result;
  const advice = mt(
    `没读过规范的话，先用 ${READ_WIDGET_GUIDE} 读 core（和要用的模块）再写。`,
    `If you have not read the guide, read core (and the modules you need) with ${READ_WIDGET_GUIDE} first.`,
  );
  const lines = [
    mt('组件不合规，改好后重新调用 show_widget：', 'The widget is invalid; fix it and call show_widget again:'),
    ...result.errors.map((error) => `- ${error}`),
    ...(readCore ? [] : [advice]),
  ];
  throw new Error(lines.join('\n'));
}

/**
 * Checks the arguments before the caps, so an invalid call hears about its faults even in a full
 * conversation. It records nothing itself; `runWidgetTool` does that after it returns.
 */
function runShowWidget(args: unknown, { used, readCore }: { used: WidgetUsage; readCore: boolean }): string {
  const { title, html, counts } = validWidget(args, readCore);
  // `used.count` is what the conversation holds before this call: at 29 one more passes, at 30 it
  // is refused.
  if (used.count >= MAX_WIDGETS) {
    throw new Error(
      mt(
        `这段对话的组件已经有 ${used.count} 个（上限 ${MAX_WIDGETS}）。请复用已有的组件（让用户去调它），或建议用户开新对话。`,
        `This conversation already has ${used.count} widgets (max ${MAX_WIDGETS}). Reuse an existing widget (ask the user to adjust it) or suggest a new conversation.`,
      ),
    );
  }
  // The new call's own size is added before comparing. A total of exactly 2,097,152 bytes still
  // passes.
  if (used.bytes + sizeOfArguments(args) > MAX_BYTES) {
    throw new Error(
      mt(
        '这段对话的组件合计太大了（上限 2MB）。请复用已有的组件，或建议用户开新对话。',
        "This conversation's widgets are too large in total (max 2MB). Reuse an existing widget or suggest a new conversation.",
      ),
    );
  }
  // Node types are listed with their number where there are several, such as `chart, slider ×2`. A
  // page is simply called a sandboxed page.
  const nodes = Object.entries(counts).map(([type, count]) => (count > 1 ? `${type} ×${count}` : type));
  const kind = html ? mt('沙盒网页', 'sandboxed page') : nodes.join(mt('、', ', '));
  return mt(
    `已显示组件「${title}」（${kind}）。用户在组件上的操作不会自动告诉你；用户点组件里发消息的按钮时，会以一条新消息发给你。`,
    `Showed the widget "${title}" (${kind}). You are not told how the user interacts with it; when they click a button in it that sends a message, it arrives as a new user message.`,
  );
}

/** Runs either tool for any engine. `history` is absent where it lives in another process. A refusal is thrown. */
export function runWidgetTool(sid: string, name: string, args: unknown, history: History, callId: string): string {
  if (name === READ_WIDGET_GUIDE) return readWidgetGuide(args, history);
  if (name !== SHOW_WIDGET) throw new Error(`unknown widget tool ${name}`);
  // The call's own id goes along because the history may already hold this very call.
  const used = widgetLedger.usage(sid, history, callId);
  const answer = runShowWidget(args, { used, readCore: coreInContext(history) });
  // Must stay after `runShowWidget`: a refusal throws before this line, so a failed widget does
  // not use up the caps.
  widgetLedger.record(sid, callId, args);
  return answer;
}

/** The schemas are loose on purpose: the validator's messages tell a model more than a schema's. */
export const widgetDecls = () => [
  {
    name: READ_WIDGET_GUIDE,
    label: tx('读组件规范'),
    description: mt(
      '读写交互组件的规范。第一次调用 show_widget 之前先读 core，再加上要用的模块：chart（图表）、controls（滑块、选项、按钮、数字卡片）、stepper（步骤播放器和画布）、diagram（流程图）、html（沙盒网页）。',
      'Read the guide to writing interactive widgets. Before your first show_widget call read core, with the modules you need: chart, controls (sliders, choices, buttons, stat cards), stepper (step player and canvas), diagram (flowcharts), html (sandboxed page).',
    ),
    parameters: {
      type: 'object',
      properties: {
        modules: {
          anyOf: [{ type: 'array', items: { type: 'string' } }, { type: 'string' }],
          description: WIDGET_GUIDE_MODULES.join(' / '),
        },
      },
      required: ['modules'],
    },
  },
  {
    name: SHOW_WIDGET,
    label: tx('显示组件'),
    description: mt(
      '在回答里显示一个可交互的组件：图表、可调参数、分步演示、流程图或一小段网页。只在它比文字更清楚时用。先用 read_widget_guide 读规范。按 title、loading、fallback、spec 或 html 的顺序写参数。',
      'Show an interactive widget in your reply: a chart, adjustable parameters, a step-by-step demonstration, a diagram or a small page. Use it only where it is clearer than prose. Read the guide with read_widget_guide first. Write the arguments in the order title, loading, fallback, then spec or html.',
    ),
    parameters: {
      type: 'object',
      properties: {
        title: text(mt('标题，最多 60 字', 'Heading, at most 60 characters')),
        loading: texts(
          mt('生成时显示的 1–3 句话，每句最多 24 字', '1–3 lines shown meanwhile, at most 24 characters each'),
        ),
        fallback: text(
          mt(
            '一两句纯文字，说明组件展示了什么；最多 600 字',
            'One or two plain sentences on what it shows, at most 600 characters',
          ),
        ),
        spec: {
          type: 'object',
          additionalProperties: true,
          description: mt(
            '内置组件（首选）：{ v: 1, state?, derive?, layout }',
            'A built-in widget (preferred): { v: 1, state?, derive?, layout }',
          ),
        },
        html: text(mt('沙盒网页的片段，和 spec 二选一', 'A page fragment for the sandbox, in place of spec')),
      },
      required: ['title', 'fallback'],
    },
  },
];

/** The two tools for the agent loop. `denied` throws when a deny rule matches; nothing else is asked. */
export const widgetAgentTools = (
  sid: string,
  denied: (call: { tool: string; input: Record<string, unknown> }) => unknown,
  history: () => History,
): AgentTool[] =>
  widgetDecls().map((declaration) => ({
    ...declaration,
    executionMode: 'sequential',
    // The loop would refuse in its own words, or convert, what the validator must see as the page does.
    prepareArguments(args) {
      // An empty list passes here on purpose of order: `readWidgetGuide` refuses it in `execute`,
      // with the list of valid names.
      if (declaration.name === READ_WIDGET_GUIDE) return { modules: modulesOf(args) };
      // `ok` and `counts` are findings of the validator, not arguments, so they are taken off.
      // What is left must validate again, because `runWidgetTool` repeats the check.
      const { ok: _, counts: __, ...valid } = validWidget(args, coreInContext(history()));
      return valid;
    },
    async execute(callId, args) {
      // Comes before the run, so a denied call is neither shown nor recorded.
      await denied({ tool: declaration.name, input: isRecord(args) ? args : {} });
      const answer = runWidgetTool(sid, declaration.name, args, history(), callId);
      return { content: [{ type: 'text', text: answer }], details: undefined };
    },
  }));
