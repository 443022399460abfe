/*
 * Adapts the general widget tools to a bot's toolset, marking them as internal and attaching a
 * record of each widget shown.
 */
import { widgetAgentTools } from '../../widget-tools/index.ts';
import { SHOW_WIDGET, widgetRecordOf } from '../../widgets/index.ts';
import type { BotTool, ResultDetails } from './tool.ts';

/** Charts and small pages in the bot's answers. */
export const widgetTools = (session: string): BotTool[] =>
  widgetAgentTools(
    session,
    () => {},
    () => undefined,
  ).map(
    (tool): BotTool => ({
      binding: { family: 'own', effect: 'internal' },
      tool: {
        ...tool,
        async execute(id, args, ...more) {
          const result = await tool.execute(id, args, ...more);
          // Built from the call's id and arguments after the tool has run, so a call that throws
          // leaves no record. For SHOW_WIDGET it replaces the tool's own details.
          const details: ResultDetails = { widget: widgetRecordOf(id, args) };
          return tool.name === SHOW_WIDGET ? { ...result, details } : result;
        },
      },
    }),
  );
