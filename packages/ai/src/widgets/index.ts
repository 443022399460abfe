export {
  evalWidgetExpr,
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
export { parseWidgetSource, type WidgetExpr } from './parse.ts';
export type { TextMode } from './template.ts';
export { widgetEnvOf, widgetVarsOf } from './variables.ts';
