export { effortLabel, findModel, modelGroups } from './choices.ts';
export { ModelRow } from './ModelRow.tsx';
export { NoModelWelcome } from './NoModelWelcome.tsx';
export { changeAiSettings, loadModels, notePickedModel, useAiStatus, useModels } from './store.ts';
