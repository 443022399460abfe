/*
 * Holds the rules for number controls, choices, buttons, stats and tables. Each exported table
 * maps a field to a rule that reports faults to the shared `WidgetCheck`. Fields that depend on
 * each other are judged by a rule that reads the owner: `multi` looks at `bind`, and `rows` also
 * answers for `rowsFrom`. `numberControl` and `assignments` are built with a rule from the caller,
 * so other node types can share them with their own limits.
 */
import { mt } from '@lumivane/core/i18n';
import {
  type ButtonAction,
  type ChoiceOption,
  type NodeFields,
  type NumberControl,
  type StatFields,
  type TableColumn,
  WIDGET_LIMITS,
} from '../language.ts';
import {
  anything,
  checkBindField,
  checkExprField,
  checkFields,
  checkListField,
  checkNumberField,
  checkTextField,
  entries,
  expected,
  expectedObject,
  expression,
  type Fields,
  flag,
  format,
  isExprField,
  isTextList,
  must,
  object,
  oneOf,
  optional,
  type Rule,
  type Rules,
  record,
  refuseOtherKeys,
  required,
  text,
  type WidgetCheck,
} from './fields.ts';

/**
 * The caller's rule judges both `min` and `max`; the rest is the same for all callers.
 */
export const numberControl = (bound: Rule): Rules<NumberControl> => ({
  bind: checkBindField('number'),
  label: text(60),
  min: bound,
  max: bound,
  step: checkNumberField,
  format,
  unit: text(12),
});

const isTextOrNumber = (value: unknown): boolean => typeof value === 'string' || typeof value === 'number';

const checkOption = record<ChoiceOption>(expected('{ value, label }'), {
  value: must(isTextOrNumber, () => mt('应为字符串或数字', 'expected a string or number')),
  label: required(text(80)),
  hint: text(200),
});

export const CHOICE: Rules<NodeFields['choice']> = {
  bind: checkBindField('choice'),
  // Several picks need a list to be stored in, so `multi: true` demands that the bound state is of
  // type list. A `bind` that is no string is passed over here.
  multi(c, path, multi, choice) {
    flag(c, path, multi, choice);
    if (multi !== true || typeof choice.bind !== 'string' || c.stateTypes.get(choice.bind) === 'list') return;
    // The fault lies with the state, so it is filed under the neighbouring field: a path ending in
    // `multi` becomes the same path ending in `bind`.
    c.err(
      path.replace(/multi$/, 'bind'),
      mt('多选的 state 初值要是字符串数组（如 []）', 'multi-select state must be a string array (e.g. [])'),
    );
  },
  style: oneOf('chips', 'list', 'cards'),
  label: text(60),
  options: required(checkListField(checkOption, 1, WIDGET_LIMITS.options)),
};

/** The `set` of a button or a step; `checkOther` judges a value that is no expression. */
export const assignments = (checkOther: Rule): Rule =>
  optional(
    entries(
      () => mt('应为 { 变量: 表达式 }', 'expected { variable: expression }'),
      (c, path, value, name) => {
        // Does not return, so a wrong value is reported along with an unknown name.
        if (!c.known.has(name))
          c.err(path, mt('只能改 state 里声明过的变量', 'can only set variables declared in state'));
        // Whatever counts as an expression goes to the expression check first; `checkOther` sees
        // just the remainder, with an empty owner.
        if (isExprField(value)) checkExprField(c, path, value);
        else checkOther(c, path, value, {});
      },
    ),
  );

/**
 * `step` has to allow undefined explicitly, because an action with a prompt alone is valid and the
 * rule is run for the missing field too.
 */
const ACTION: Rules<ButtonAction> = {
  prompt: text(2000),
  set: assignments(
    must(isTextList, () =>
      mt('应为表达式、数字、布尔或字符串数组', 'expected an expression, number, boolean or string array'),
    ),
  ),
  step: must(
    (step) => step === undefined || step === 'next' || step === 'prev' || Number.isInteger(step),
    () => mt('应为 "next" / "prev" / 步号', 'expected "next" / "prev" / a step index'),
  ),
};

const checkButtonAction = object(expectedObject, (c, path, action) => {
  const keys = Object.keys(ACTION);
  refuseOtherKeys(c, path, action, keys, () =>
    mt('action 只认 prompt / set / step', 'action only supports prompt / set / step'),
  );
  // The three may be combined, but an action with none of them would do nothing.
  if (keys.every((key) => action[key] === undefined)) {
    c.err(path, mt('action 至少要有 prompt / set / step 之一', 'action needs one of prompt / set / step'));
  }
  checkFields(c, path, action, ACTION);
});

export const BUTTON: Rules<NodeFields['button']> = {
  label: required(text(60)),
  primary: flag,
  disabled: expression,
  action: required(checkButtonAction, () =>
    mt('按钮要有 action（prompt / set / step）', 'a button needs an action (prompt / set / step)'),
  ),
};

/**
 * `value` is tested for its kind first, so a boolean or an object gets a message that fits instead
 * of an expression error.
 */
export const STAT: Rules<StatFields> = {
  label: required(text(60)),
  value: required((c, path, value) =>
    isTextOrNumber(value)
      ? checkExprField(c, path, value)
      : c.err(path, mt('应为数字或表达式', 'expected a number or expression')),
  ),
  delta: expression,
  format,
  deltaFormat: format,
  tone: oneOf('up-good', 'up-bad'),
  unit: text(12),
};

const { tableRows } = WIDGET_LIMITS;

const checkColumn = record<TableColumn>(expected('{ key, label }'), {
  key: must(
    (key) => typeof key === 'string' && key !== '',
    () => mt('要有 key', 'needs a key'),
  ),
  label: required(text(40)),
  align: oneOf('left', 'center', 'right'),
  format,
});

/**
 * A string cell is checked as text of at most 400 characters. Null passes, and anything else must
 * count as an expression, such as a number.
 */
const checkRow = entries(
  () => mt('一行应为 { key: 值 }', 'a row is { key: value }'),
  (c, path, cell) => {
    if (typeof cell === 'string') checkTextField(c, path, cell, 400);
    else if (cell !== null && !isExprField(cell)) c.err(path, mt('单元格应为文字或数字', 'a cell is text or a number'));
  },
);

/**
 * Checks `[from, to, step]` and the number of rows it makes. The step defaults to 1, so `[0, 10]`
 * gives 11 rows and `[0, 10, 0.5]` gives 21.
 */
const checkRange: Rule = (c, path, range, owner) => {
  checkListField(checkNumberField, 2, 3)(c, path, range, owner);
  // A range containing a formula is left here, since its length cannot be worked out.
  if (!Array.isArray(range) || range.some((entry) => typeof entry !== 'number')) return;
  const [from, to, step = 1] = range;
  if (step <= 0) c.err(path, mt('步长要大于 0', 'step must be > 0'));
  else if ((to - from) / step + 1 > tableRows + 1e-9) {
    c.err(path, mt(`行太多（上限 ${tableRows}）`, `too many rows (max ${tableRows})`));
  }
};

/**
 * Cell expressions may use `i` on top of the names known everywhere.
 */
const checkRowsFrom = record(
  () =>
    mt(
      '应为 { range: [a, b, step], cells: { key: 表达式 } }',
      'expected { range: [a, b, step], cells: { key: expression } }',
    ),
  {
    range: required(checkRange),
    cells: entries(
      () => mt('缺少 cells', 'missing cells'),
      (c, path, cell) => checkExprField(c, path, cell, ['i']),
    ),
  },
);

function checkTableRows(c: WidgetCheck, path: string, table: Fields): void {
  // Equal means both are missing or both are given; exactly one has to be there.
  if ((table.rows === undefined) === (table.rowsFrom === undefined)) {
    c.err(path, mt('rows 和 rowsFrom 二选一', 'use either rows or rowsFrom'));
  } else {
    checkFields(c, path, table, { rows: checkListField(checkRow, 0, tableRows), rowsFrom: optional(checkRowsFrom) });
  }
}

export const TABLE: Rules<NodeFields['table']> = {
  columns: required(checkListField(checkColumn, 1, 12)),
  // Runs even when `rows` is missing, which is how a table with `rowsFrom` alone gets checked.
  // `.rows` is cut from the path so that messages point at the table and the inner rules can add
  // their own field. `rowsFrom` is let through below, or it would be judged twice.
  rows: (c, path, _, table) => checkTableRows(c, path.replace(/\.rows$/, ''), table),
  rowsFrom: anything,
};
