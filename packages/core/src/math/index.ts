export { type Formula, type FormulaScan, findFormulas, scanFormulas } from './formulas.ts';
export { repairJsonEscapes } from './json-escapes.ts';
export { type CjkSpacing, spaceCjk } from './space-cjk.ts';
