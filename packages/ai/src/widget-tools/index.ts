export { widgetExamples } from './guides/modules.ts';
export { createWidgetStream } from './stream.ts';
export { runWidgetTool, widgetAgentTools, widgetDecls } from './tools.ts';
