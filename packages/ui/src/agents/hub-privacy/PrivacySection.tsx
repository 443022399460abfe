/*
 * Shows the privacy switch and the local model picker once the settings have arrived. Each control
 * sends only the field it changes, and the picker's empty option is sent as `null`, which stands
 * for no model.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { PickerRow, Section, SwitchRow } from '../../kit/controls/index.ts';
import { useAnswer } from '../zarize/index.ts';

export default function PrivacySection() {
  const [settings, ask] = useAnswer((agent) => agent.corvash.privacyGet());
  const [status] = useAnswer(async () => useAppStore.getState().platform?.local?.status());
  if (!settings) return null;

  const { block, local = '' } = settings;
  // The status is a separate request, so the section can appear before it or without it; the list
  // then holds just the empty option and the model already chosen. Models without a `backend` are
  // not offered.
  const models = (status?.models ?? [])
    .filter(({ backend }) => backend)
    .map(({ key, name }) => ({ value: key, label: name }));
  // A model that has gone missing stays visible.
  if (local && !models.some(({ value }) => value === local)) models.push({ value: local, label: local });
  return (
    <Section title={tx('隐私')}>
      <SwitchRow
        label={tx('命中即拦截')}
        note={tx('查到密钥、证件号这类内容时，不让它发给外壳')}
        checked={block}
        onChange={(block) => ask((agent) => agent.corvash.privacySet({ block }))}
      />
      <PickerRow
        label={tx('本机模型')}
        note={tx('这样的一轮可以改由它来回答')}
        value={local}
        options={[{ value: '', label: tx('未选') }, ...models]}
        onChange={(key) => ask((agent) => agent.corvash.privacySet({ local: key || null }))}
      />
    </Section>
  );
}
