export { uploadCover, useCoverUrl } from './covers/cover-url.ts';
export { loadLibFile } from './lib-file/load.ts';
export { MoveSourceToSetDialog } from './orphans/MoveSourceToSetDialog.tsx';
export { setsWithOwnContent } from './own-content.ts';
export { MOST_AT_A_GLANCE, PlaceFinder } from './PlaceList.tsx';
export { SetPicker } from './SetPicker.tsx';
export { useSetList } from './set-list.ts';
export { useShelfStore } from './shelf-store.ts';
export { useNear } from './use-near.ts';
