import {
  type ExprField,
  evalWidgetSourceOr,
  interpolateWidgetText,
  type NumberField,
  truthOf,
  WIDGET_SEMANTIC_COLORS,
  type WidgetBudget,
  type WidgetEnv,
  type WidgetValue,
  widgetFieldNumber,
} from '@lumivane/ai/widgets';

/** What the fields of a specification are evaluated with. */
export interface Scope {
  vars: WidgetEnv;
  budget: WidgetBudget;
}

/** One that fails is NaN. Only an exhausted limit is passed on, for the error boundary. */
export const fieldValue = ({ vars, budget }: Scope, field: ExprField): WidgetValue =>
  evalWidgetSourceOr(field, vars, budget, Number.NaN);

export const fieldNumber = ({ vars, budget }: Scope, field: NumberField | undefined): number =>
  widgetFieldNumber(field, vars, budget, Number.NaN);

/** For a field that must give something to draw with. */
export function finiteNumber(scope: Scope, field: NumberField | undefined, fallback: number): number {
  const value = fieldNumber(scope, field);
  return Number.isFinite(value) ? value : fallback;
}

/** Drawing costs far more than filling in, and one long variable could fill every field of a specification. */
const STEPS_PER_ADDED_CHARACTER = 60;

export function fieldText({ vars, budget }: Scope, field: unknown, mode?: 'md' | 'math'): string {
  const text = interpolateWidgetText(field, vars, budget, mode);
  budget.tick(Math.max(0, text.length - String(field).length) * STEPS_PER_ADDED_CHARACTER);
  return text;
}

export const isShown = (scope: Scope, { when }: { when?: ExprField }): boolean =>
  when === undefined || truthOf(fieldValue(scope, when));

/** The paint for a theme colour's number or name. */
export function widgetColor(value: unknown, fallback = 'var(--text)'): string {
  const number = typeof value === 'number' ? Math.round(value) : 0;
  if (number >= 1 && number <= 8) return `var(--gw-c${number})`;
  if (value === 'none') return value;
  return WIDGET_SEMANTIC_COLORS.some((name) => name === value) ? `var(--${value})` : fallback;
}

export const fieldColor = (scope: Scope, field: unknown, fallback?: string): string =>
  widgetColor(typeof field === 'string' && field.startsWith('=') ? fieldValue(scope, field) : field, fallback);

export const clamp = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value));
