/*
 * Wraps `DocReader` for decks and adds a switch between layout and text, whose choice lives in
 * `slidesView`. Files ending in "ppt" skip the switch.
 */
import './slides.css';
import { tx } from '@lumivane/core/i18n';
import { extOf } from '@lumivane/core/library';
import { Segments } from '../../kit/controls/index.ts';
import { DocReader } from '../documents/index.ts';
import type { ReaderProps } from '../reading/index.ts';
import { type SlidesView, slidesView } from './slides-view.ts';

/** A deck as its slides or as their text. An old deck has only its text. */
export default function SlidesReader(props: ReaderProps) {
  const view = slidesView.use();
  if (extOf(props.source.name) === 'ppt') return <DocReader {...props} />;
  const controls = (
    <Segments<SlidesView>
      className="slides-switch"
      label={tx('幻灯片的显示方式')}
      value={view}
      options={[
        { value: 'layout', label: tx('原样'), title: tx('和 PowerPoint 里一样的版式') },
        { value: 'text', label: tx('文字'), title: tx('抽出来的文字和公式，排成文章') },
      ]}
      onChange={slidesView.set}
    />
  );
  // For the text view this is `false`, and spreading it adds no props. `convert` draws articles
  // for any view other than "layout", so none has to be named.
  const layout = view === 'layout' && { view, className: 'slides-layout' };
  return <DocReader {...props} {...layout} controls={controls} />;
}
