/*
 * Importing this module registers the arrange view, a layer and the clip keys; list keys get an
 * event only if the edit keys decline it.
 */
import { keyOwners, lanesLayers, lanesView } from '../places/index.ts';
import { SynthMasks } from './heads/SynthMasks.tsx';
import { ArrangeView } from './view/ArrangeView.tsx';
import { handleEditKeys, handleListKeys } from './view/keys.ts';

lanesView.add({ id: 'arrangement', component: ArrangeView });
lanesLayers.add({ id: 'synth', component: SynthMasks });
keyOwners.add({ id: 'clips', area: 'tracks', take: (event) => handleEditKeys(event, false) || handleListKeys(event) });
