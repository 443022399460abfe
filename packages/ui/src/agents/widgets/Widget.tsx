import { tx } from '@lumivane/core/i18n';
import { lazy } from '../../kit/controls/index.ts';
import { WidgetFailure, WidgetLoading } from './notices.tsx';
import type { WidgetProps } from './props.ts';
import './widgets.css';

const WAITING_HEIGHT = 120;

const Waiting = () => <WidgetLoading minHeight={WAITING_HEIGHT} />;
const SpecWidget = lazy(() => import('./nodes/SpecWidget.tsx'), Waiting);
const PageWidget = lazy(() => import('./page/PageWidget.tsx'), Waiting);

interface Props extends WidgetProps {
  /** More of a partial record is on its way. */
  live?: boolean;
  /** Its place has a frame and a title already. */
  bare?: boolean;
}

export function Widget({ live, bare, ...props }: Props) {
  const { id, title, fallback, loading, spec, html, err, partial } = props.record;
  const Content = err ? undefined : spec ? SpecWidget : html && (live || !partial) ? PageWidget : undefined;
  const streaming = partial && live && !err;
  const trouble = partial ? (err ?? tx('组件没有写完')) : !Content && tx('组件无法显示');
  return (
    <section className="gw" data-wid={id} data-bare={bare} aria-label={title} aria-busy={streaming}>
      {!bare && <h4 className="gw-title">{title}</h4>}
      {Content && <Content {...props} />}
      {streaming
        ? Content !== PageWidget && <WidgetLoading lines={loading} minHeight={Content ? undefined : WAITING_HEIGHT} />
        : trouble && <WidgetFailure reason={trouble} fallback={fallback} />}
    </section>
  );
}
