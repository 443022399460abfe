/*
 * Lets the user set the face, text size and box size of subtitles. The controls read and write the
 * shared preferences in `look.ts`, which the caption reads too, so no state is kept here.
 */
import { percentText, tx } from '@lumivane/core/i18n';
import { PickerRow, RangeSlider, Row, Section } from '../../../kit/controls/index.ts';
import { trSubBox, trSubFace, trSubFont } from './look.ts';

/**
 * The setting brings its own limits, so the slider cannot offer a value outside the range that its
 * stored value is clamped to. A double click goes back to 100, the default of both percentages.
 */
function PercentRow({ label, setting }: { label: string; setting: typeof trSubFont }) {
  const value = setting.use();
  return (
    <Row label={label} note={percentText(value)}>
      <RangeSlider
        aria-label={label}
        min={setting.min}
        max={setting.max}
        step={10}
        ticks
        value={value}
        onChange={setting.set}
        onDoubleClick={() => setting.set(100)}
      />
    </Row>
  );
}

/** How subtitles look. */
export function SubtitleOptions() {
  return (
    <Section title={tx('字幕')}>
      <PickerRow
        label={tx('字幕字体')}
        value={trSubFace.use()}
        onChange={trSubFace.set}
        options={[
          { value: '', label: tx('默认') },
          { value: 'serif', label: tx('宋体') },
          { value: 'kai', label: tx('楷体') },
          { value: 'round', label: tx('圆体') },
          { value: 'mono', label: tx('等宽') },
        ]}
      />
      <PercentRow label={tx('字幕字号')} setting={trSubFont} />
      <PercentRow label={tx('字幕块大小')} setting={trSubBox} />
    </Section>
  );
}
