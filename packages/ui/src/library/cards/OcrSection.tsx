/*
 * Shows the switch that decides whether a picture is kept after its text is recognised, reading
 * and writing the preference directly.
 */
import { tx } from '@lumivane/core/i18n';
import { Section, SwitchRow } from '../../kit/controls/index.ts';
import { keepImageAfterOcr } from './keep-image.ts';

export function OcrSection() {
  const keep = keepImageAfterOcr.use();
  return (
    <Section title={tx('识别')}>
      <SwitchRow
        label={tx('图片识别为文字后保留原图')}
        checked={keep}
        onChange={(checked) => keepImageAfterOcr.set(checked)}
      />
    </Section>
  );
}
