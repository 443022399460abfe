import { tx } from '@lumivane/core/i18n';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { lazy } from '../../kit/controls/index.ts';
import { WidgetFailure, WidgetLoading } from './notices.tsx';
import type { WidgetProps } from './props.ts';
import './widgets.css';

const WAITING_HEIGHT = 120;
/** What a board's item needs beyond the content, so that it does not scroll. */
const BARE_PADDING = 16;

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
  // Saving moves a chat to the top of the list, which looking at it in a window of another width must not.
  const [unmeasured] = useState(props.record.h === undefined);
  const onReport: WidgetProps['onReport'] = (report) => (report.state || unmeasured) && props.onReport(report);
  const content = useRef<HTMLElement>(null);
  const measure = useEffectEvent(() => {
    const body = content.current?.querySelector<HTMLElement>('.gw-body');
    if (body?.offsetHeight) onReport({ h: body.offsetHeight + BARE_PADDING });
  });
  const measuring = unmeasured && spec !== undefined && !partial && !bare;
  useEffect(() => {
    if (!measuring) return;
    const sizes = new ResizeObserver(measure);
    sizes.observe(content.current!);
    return () => sizes.disconnect();
  }, [measuring]);

  const streaming = partial && live && !err;
  const trouble = partial ? (err ?? tx('组件没有写完')) : !Content && tx('组件无法显示');
  return (
    <section ref={content} className="gw" data-wid={id} data-bare={bare} aria-label={title} aria-busy={streaming}>
      {!bare && <h4 className="gw-title">{title}</h4>}
      {Content && <Content {...props} onReport={onReport} />}
      {streaming
        ? Content !== PageWidget && <WidgetLoading lines={loading} minHeight={Content ? undefined : WAITING_HEIGHT} />
        : trouble && <WidgetFailure reason={trouble} fallback={fallback} />}
    </section>
  );
}
