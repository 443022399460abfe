/*
 * Shows the switch for haptic feedback, read through `hapticsOn.use()` and written through
 * `hapticsOn.set()`.
 */
import { tx } from '@lumivane/core/i18n';
import { hapticsOn, Section, SwitchRow } from '../../kit/controls/index.ts';

export function HapticsSection() {
  const on = hapticsOn.use();
  return (
    <Section>
      <SwitchRow label={tx('触感反馈')} checked={on} onChange={(checked) => hapticsOn.set(checked)} />
    </Section>
  );
}
