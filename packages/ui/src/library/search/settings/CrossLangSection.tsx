/*
 * Draws one switch bound to the crossLanguage preference, which is read through use() and written
 * by set(), so no state is kept here.
 */
import { tx } from '@lumivane/core/i18n';
import { Section, SwitchRow } from '../../../kit/controls/index.ts';
import { crossLanguage } from '../translate-query.ts';

export default function CrossLangSection() {
  return (
    <Section
      title={tx('跨语言搜索')}
      note={tx(
        '书库里很多资料是别的语言时（比如用中文搜英文课本），先按原话出结果，再请 AI 翻一下查询、一起搜。每条查询只翻一次（记在本机），会用到你在 AI 设置里选的模型。',
      )}
    >
      <SwitchRow label={tx('用 AI 把查询翻成资料的语言')} checked={crossLanguage.use()} onChange={crossLanguage.set} />
    </Section>
  );
}
