export { ampModelsOf } from './amp-models.ts';
export { canPickFile, type FileNode, withFile, withPickedFile } from './effect-file.ts';
export { describeInsert, useEffects } from './effects.ts';
export { InsertList } from './InsertList.tsx';
export { SendList } from './SendList.tsx';
