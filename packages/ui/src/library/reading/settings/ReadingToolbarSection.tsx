/*
 * Sets whether the reading toolbar stays visible, hides by itself or never appears. There is no
 * save step: readBar supplies the selected segment and takes a new choice at once.
 */
import { tx } from '@lumivane/core/i18n';
import { Row, Section, Segments } from '../../../kit/controls/index.ts';
import { readBar } from '../reader-preferences.ts';

export function ReadingToolbarSection() {
  const shown = readBar.use();
  return (
    <Section title={tx('阅读工具条')}>
      <Row label={tx('显示方式')}>
        <Segments
          label={tx('显示方式')}
          value={shown}
          options={[
            { value: 'always', label: tx('一直显示') },
            { value: 'auto', label: tx('自动隐藏') },
            { value: 'never', label: tx('从不显示') },
          ]}
          onChange={(value) => readBar.set(value)}
        />
      </Row>
    </Section>
  );
}
