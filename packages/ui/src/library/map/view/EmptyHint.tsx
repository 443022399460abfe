import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';

/** What a newcomer can do in a map that holds nothing but its top card. */
export function EmptyHint() {
  const reading = useAppStore((app) => app.view === 'split' && app.source !== null);
  return (
    <div className="map-hint">
      <strong>{tx('从这里开始')}</strong>
      <ul>
        <li>
          {reading
            ? tx('在左边的原文里选中一句话，点一个颜色，它就成为一张卡片')
            : tx('打开一份原文，选中一句话，就能把它做成卡片')}
        </li>
        <li>{tx('选中上面的卡片，按 Tab 写下自己的想法')}</li>
        <li>{tx('把一张卡片拖到另一张上，就排成了树')}</li>
      </ul>
    </div>
  );
}
