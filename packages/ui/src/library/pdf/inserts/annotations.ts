/*
 * Ties the reader to its source's annotation document, passing loaded content into the layout and
 * reported problems to a toast.
 */
import { parseAnnotations } from '@lumivane/core/ink';
import { annotationPath } from '@lumivane/core/library';
import { useEffect, useLayoutEffect } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { useInkDoc } from '../../ink/index.ts';
import { changeInserts } from '../navigation/scrolling.ts';
import { useReader } from '../state/reader.ts';

/** Keeps the source's annotations in the reader's state, and gives the reader its `annotate`. */
export function useAnnotations(): void {
  const reader = useReader();
  const [annotations, update, problem] = useInkDoc(reader.set, annotationPath(reader.path), parseAnnotations);
  // A layout effect runs before the browser paints, so `annotate` and the newly cut pages are in
  // place by the time they show.
  useLayoutEffect(() => {
    reader.annotate = update;
    changeInserts(reader, { annotations });
  }, [reader, annotations, update]);
  useEffect(() => {
    if (problem) useAppStore.getState().showToast(problem);
  }, [problem]);
}
