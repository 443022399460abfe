import { gestures, keyOwners, lanesView } from '../places/index.ts';
import { ArrangeView } from './view/ArrangeView.tsx';
import { arrangeController } from './view/current.ts';
import { handleEditKeys, handleListKeys } from './view/keys.ts';

lanesView.add({ id: 'arrangement', component: ArrangeView });
gestures.add({
  id: 'clips',
  running: () => arrangeController()?.edit.stop != null,
  cancel: () => void arrangeController()?.cancelGesture(),
});
keyOwners.add({ id: 'clips', order: 70, take: (event) => handleEditKeys(event, false) || handleListKeys(event) });
