import { EditorView } from '@codemirror/view';
import { openSourceByName } from '../../frame/app/index.ts';
import { notePlace } from './live-preview/index.ts';

const webAddress = /^(?:https?|mailto):/i;

const linkOf = (event: MouseEvent) =>
  event.button === 0 ? (event.target as Element).closest<HTMLElement>('[data-href], [data-target]') : null;

/** A click on a rendered link opens it. One whose source shows is text to edit. */
export const followLinks = EditorView.domEventHandlers({
  mousedown: (event) => linkOf(event) !== null,
  click(event, view) {
    const { target, href } = linkOf(event)?.dataset ?? {};
    if (target) openSourceByName(view.state.facet(notePlace).set ?? '', target);
    else if (href && webAddress.test(href)) window.open(href, '_blank', 'noopener');
    return target !== undefined || href !== undefined;
  },
});
