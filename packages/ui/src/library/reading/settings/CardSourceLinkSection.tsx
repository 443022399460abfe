/*
 * Lets the user choose which way cards and source highlights lead to one another: both ways, one
 * way or not at all. The component keeps no copy of the choice: the selected segment comes from
 * cardSourceLink, and each change is set there at once.
 */
import { tx } from '@lumivane/core/i18n';
import { Section, Segments } from '../../../kit/controls/index.ts';
import { cardSourceLink } from '../card-source-link.ts';

export function CardSourceLinkSection() {
  const link = cardSourceLink.use();
  return (
    <Section title={tx('卡片与原文联动')}>
      <div className="row">
        <Segments
          className="link-choices"
          label={tx('卡片与原文联动')}
          value={link}
          options={[
            { value: 'both', label: tx('双向'), title: tx('点卡片跳到原文高亮，点高亮在节点里定位卡片') },
            { value: 'toPdf', label: tx('卡片 → 原文'), title: tx('只在点卡片时跳到原文') },
            { value: 'toCard', label: tx('原文 → 卡片'), title: tx('只在点高亮时定位卡片') },
            { value: 'none', label: tx('不联动'), title: tx('两边各自浏览，互不跳转') },
          ]}
          onChange={(value) => cardSourceLink.set(value)}
        />
      </div>
    </Section>
  );
}
