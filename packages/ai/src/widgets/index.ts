export { checkShowWidgetArgs, checkWidgetSpec, jsonLength, type ShowWidgetArgs } from './check/spec.ts';
export {
  evalWidgetSource,
  evalWidgetSourceOr,
  interpolateWidgetText,
  numberOf,
  textOf,
  truthOf,
  WidgetBudget,
  type WidgetEnv,
  WidgetLimitError,
  widgetFieldNumber,
} from './evaluate.ts';
export { formatWidgetValue } from './format.ts';
export * from './language.ts';
export * from './marker.ts';
export { parseWidgetSource, type WidgetExpr } from './parse.ts';
export { sanitizeWidgetPrompt } from './prompt.ts';
export { partialWidgetRecord, type WidgetRecord, widgetIdOf, widgetRecordOf } from './record.ts';
export { sampleWidgetExpr } from './sample.ts';
export type { TextMode } from './template.ts';
export { widgetEnvOf, widgetVarsOf } from './variables.ts';
