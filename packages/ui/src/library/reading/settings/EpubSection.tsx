/*
 * Offers scrolling or page turning for EPUB books. A choice goes straight into epubTurning, and
 * the note about two pages on a wide screen appears only while the value is 'paged'.
 */
import { tx } from '@lumivane/core/i18n';
import { Row, Section, Segments } from '../../../kit/controls/index.ts';
import { epubTurning } from '../reader-preferences.ts';

export function EpubSection() {
  const turning = epubTurning.use();
  return (
    <Section title={tx('EPUB 电子书')}>
      <Row label={tx('翻页方式')} note={turning === 'paged' ? tx('宽屏一屏两页') : undefined}>
        <Segments
          label={tx('翻页方式')}
          value={turning}
          options={[
            { value: 'scroll', label: tx('上下滚动') },
            { value: 'paged', label: tx('左右翻页') },
          ]}
          onChange={(value) => epubTurning.set(value)}
        />
      </Row>
    </Section>
  );
}
