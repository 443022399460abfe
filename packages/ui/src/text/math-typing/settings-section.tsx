/*
 * Renders a settings section: a switch that reads and writes one shared setting, and a button that
 * opens the snippet table as a dialog. The switch follows the setting's own hook, while whether
 * the table is open is local state and is lost when the section unmounts.
 */
import './math-typing.css';
import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { latexSuite } from '../text-fields/index.ts';
import { SnippetTable } from './snippet-table.tsx';

/** The switch for all that helps with typing formulas, and the way to the table of snippets. */
export default function MathTypingSection() {
  const on = latexSuite.use();
  const [editing, setEditing] = useState(false);
  return (
    <Section title={tx('公式输入')}>
      <SwitchRow
        label={tx('输入公式时展开缩写、显示预览')}
        note={tx('例如 @a 变成 α，// 变成分数，Tab 跳到下一处')}
        checked={on}
        onChange={(checked) => latexSuite.set(checked)}
      />
      <Row label={tx('片段表')}>
        <button type="button" className="btn s" disabled={!on} onClick={() => setEditing(true)}>
          {tx('编辑…')}
        </button>
      </Row>
      {editing && <SnippetTable onClose={() => setEditing(false)} />}
    </Section>
  );
}
