import { runWidgetTool, widgetDecls } from '@lumivane/ai/widget-tools';
import { READ_WIDGET_GUIDE, SHOW_WIDGET } from '@lumivane/ai/widgets';
import type { Args, McpToolDef } from './ports.ts';

let calls = 0;

export const widgetToolDefs = (): McpToolDef[] =>
  widgetDecls().map(({ parameters, ...named }) => ({ ...named, inputSchema: parameters }));

export const isWidgetMcpTool = (name: string): boolean => name === READ_WIDGET_GUIDE || name === SHOW_WIDGET;

/** The text is for the model alone: the chat draws the widget from the shell's own tool events. */
export const runWidgetMcp = (sid: string, name: string, args: Args): string =>
  runWidgetTool(sid, name, args, undefined, `kvr-${sid}#${++calls}`);
