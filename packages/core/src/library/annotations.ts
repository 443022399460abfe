import { baseName, joinPath, parentOf } from './paths.ts';

const ANNOTATIONS = /(?:^|\/)\.[^/]+\.ink$/;

/** Where the handwriting, folds and bands over a source lie: hidden beside it, so that they move with its folder. */
export const annotationPath = (source: string): string => joinPath(parentOf(source), `.${baseName(source)}.ink`);

export const isAnnotationPath = (path: string): boolean => ANNOTATIONS.test(path);

/** The name of the source that a file of annotations belongs to. */
export const annotatedName = (name: string): string => name.slice(1, -'.ink'.length);
