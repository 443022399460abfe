import { keyOwners, lanesView } from '../places/index.ts';
import { ArrangeView } from './view/ArrangeView.tsx';
import { handleEditKeys, handleListKeys } from './view/keys.ts';

lanesView.add({ id: 'arrangement', component: ArrangeView });
keyOwners.add({ id: 'clips', area: 'tracks', take: (event) => handleEditKeys(event, false) || handleListKeys(event) });
