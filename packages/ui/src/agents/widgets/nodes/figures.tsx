/*
 * Draws two kinds of widget node, a row of key figures and a table, from fields that are evaluated
 * in the widget's scope. The table's cells are first worked out as plain values, without any
 * markup, and only then formatted, because the alignment of a column depends on what all its cells
 * turned out to be.
 */
import { type ExprField, formatWidgetValue, type NodeOf, numberOf, type WidgetValue } from '@lumivane/ai/widgets';
import { useWidget } from '../scope/context.ts';
import { fieldNumber, fieldText, fieldValue, type Scope } from '../scope/fields.ts';

const MOST_ROWS = 500;
/** A cell costs the page far more than a step of evaluation, and a hundred full tables would stall it. */
const STEPS_PER_CELL = 40;

export function Stats({ items }: { items: NodeOf<'stats'>['items'] }) {
  const widget = useWidget();
  return (
    <div className="gw-stats">
      {items.map((item, index) => {
        const delta = item.delta === undefined ? Number.NaN : numberOf(fieldValue(widget, item.delta));
        // The comparison binds first: a delta of -3 with the tone 'up-bad' gives false === false,
        // so a fall counts as good. Zero and NaN get a result here too, but the markup below never
        // uses it.
        const isGood = delta > 0 === (item.tone !== 'up-bad');
        return (
          <div key={index} className="gw-stat">
            <span className="gw-label">{fieldText(widget, item.label)}</span>
            <b>
              {formatWidgetValue(fieldValue(widget, item.value), item.format)}
              {item.unit !== undefined && <small> {fieldText(widget, item.unit)}</small>}
            </b>
            {!Number.isNaN(delta) && (
              <small data-tone={delta === 0 ? undefined : isGood ? 'good' : 'bad'}>
                {delta > 0 ? '▲' : delta < 0 ? '▼' : '·'}{' '}
                {formatWidgetValue(Math.abs(delta), item.deltaFormat ?? item.format)}
              </small>
            )}
          </div>
        );
      })}
    </div>
  );
}

/**
 * Keys come from the columns, so one such as 'constructor' must not reach what the record
 * inherits.
 */
const own = <T,>(record: Record<string, T>, key: string) => (Object.hasOwn(record, key) ? record[key] : undefined);

export function tableCells(scope: Scope, { columns, rows = [], rowsFrom }: NodeOf<'table'>): WidgetValue[][] {
  const rowOf = (cellOf: (key: string) => WidgetValue) =>
    columns.map(({ key }) => {
      // Charged before the cell is evaluated, to the budget that the expressions share: 500 rows
      // of 4 columns cost 80,000 steps.
      scope.budget.tick(STEPS_PER_CELL);
      return cellOf(key);
    });
  if (!rowsFrom) {
    // Numbers stay numbers, so that the column's format and the right alignment can still apply to
    // them.
    const given = (cell: unknown) =>
      typeof cell === 'number' || typeof cell === 'boolean' ? cell : fieldText(scope, cell);
    return rows.slice(0, MOST_ROWS).map((row) => rowOf((key) => given(own(row, key))));
  }
  const [start, end, step] = [0, 1, 2].map((at) => fieldNumber(scope, rowsFrom.range[at])) as [number, number, number];
  // The copy keeps 'i' out of the widget's own variables, while the budget stays shared.
  const inner = { vars: new Map(scope.vars), budget: scope.budget };
  const generated = (cell?: ExprField) => (cell === undefined ? '' : fieldValue(inner, cell));
  const cells: WidgetValue[][] = [];
  // From 0 to 0.3 by 0.1 the last sum is 0.30000000000000004: the tolerance lets it in, and the
  // rounding makes it 0.3 again. A step that is zero, negative or NaN becomes 1.
  for (let i = start; i <= end + 1e-9 && cells.length < MOST_ROWS; i += step > 0 ? step : 1) {
    i = Number(i.toFixed(9));
    inner.vars.set('i', i);
    cells.push(rowOf((key) => generated(own(rowsFrom.cells, key))));
  }
  return cells;
}

export function Table({ node }: { node: NodeOf<'table'> }) {
  const widget = useWidget();
  const rows = tableCells(widget, node);
  const styles = node.columns.map(({ align }, column) => {
    // Without the length check an empty table would count as numeric, since `every` holds for no
    // rows.
    const numeric = rows.length > 0 && rows.every((row) => typeof row[column] === 'number');
    return { textAlign: align ?? (numeric ? 'right' : 'left') } as const;
  });
  return (
    <div className="gw-table">
      <table>
        <thead>
          <tr>
            {node.columns.map(({ label }, column) => (
              <th key={column} style={styles[column]}>
                {fieldText(widget, label)}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr key={index}>
              {row.map((cell, column) => (
                <td key={column} style={styles[column]}>
                  {formatWidgetValue(cell, node.columns[column]!.format)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
