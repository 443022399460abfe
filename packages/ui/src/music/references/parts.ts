/*
 * Adds the reference features to three places of the music screen: an editor tab, a transport part
 * and an entry of the project menu.
 */
import './references.css';
import { tx } from '@lumivane/core/i18n';
import { createElement } from 'react';
import { editorTabs, projectMenu, transportParts } from '../places/index.ts';
import { missingCapability, useMusicSession } from '../session/index.ts';
import { ReferenceAbItems, TransportAb } from './AbSwitch.tsx';
import { ReferencesPage } from './ReferencesPage.tsx';

/**
 * Handed on as a function, so the capability is looked up when asked and not while this module
 * loads.
 */
const canCompare = () => missingCapability('references') === null;

editorTabs.add({ id: 'ref', order: 50, label: () => tx('参考曲'), component: ReferencesPage, when: canCompare });

transportParts.add({ id: 'reference-ab', order: 90, component: TransportAb });

projectMenu.add({
  id: 'reference-ab',
  order: 20,
  // The connection is read once per call, without a subscription, so a rendered entry keeps the
  // value it was given.
  items: (project) => {
    const live = useMusicSession.getState().conn === 'ready';
    return canCompare() ? [{ render: (close) => createElement(ReferenceAbItems, { project, live, close }) }] : [];
  },
});
