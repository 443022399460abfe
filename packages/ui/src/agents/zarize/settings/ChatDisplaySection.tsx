/*
 * Sets how conversations look: text size, column width and whether replies appear bit by bit. The
 * values live in the shared settings chatText and smoothStream, read with `use` and written with
 * `set`, so no agent is asked.
 */
import { tx } from '@lumivane/core/i18n';
import { RangeSlider, Row, Section, Segments, SwitchRow } from '../../../kit/controls/index.ts';
import { CHAT_SIZES, chatText, smoothStream } from '../../thread/index.ts';

export function ChatDisplaySection() {
  // Size and width are one setting. Each control therefore passes the other's present value along:
  // choosing 'wide' at size 15 sets { size: 15, width: 'wide' }.
  const { size, width } = chatText.use();
  return (
    <Section title={tx('对话')}>
      <Row label={tx('字号')}>
        <span className="chat-size-row">
          <small aria-hidden>A</small>
          <RangeSlider
            {...CHAT_SIZES}
            ticks
            aria-label={tx('字号')}
            value={size}
            onChange={(value) => chatText.set({ size: value, width })}
          />
          <b aria-hidden>A</b>
          <output>{size} pt</output>
        </span>
      </Row>
      <Row label={tx('宽度')}>
        <Segments
          label={tx('宽度')}
          value={width}
          options={[
            { value: 'normal', label: tx('标准') },
            { value: 'wide', label: tx('宽') },
            { value: 'full', label: tx('铺满') },
          ]}
          onChange={(value) => chatText.set({ size, width: value })}
        />
      </Row>
      <SwitchRow label={tx('回复逐字显示')} checked={smoothStream.use()} onChange={(on) => smoothStream.set(on)} />
    </Section>
  );
}
