/*
 * Lays out the controls for a whole map and works out what they share. The deepest level goes to
 * the level menu, the card width to both its popover and the picture export, and the spread
 * setting to the menu and the export, so that a picture follows the arrangement chosen here. The
 * export code is imported only when a picture is asked for.
 */
import type { MindMap } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { walkMapNodes } from '@lumivane/core/library';
import { Plus } from 'lucide-react';
import { useMemo } from 'react';
import { useMayDo } from '../../../frame/app/index.ts';
import { CardSizeButton } from '../../card-fonts/index.ts';
import { addTopicCard, newCardPlace } from '../../cards/index.ts';
import { newNodeTitle } from '../card/placeholder-titles.ts';
import { spreadOut, useCardWidth } from '../scene/use-arrangement.ts';
import { CardWidthPopover } from './CardWidthPopover.tsx';
import { LevelMenu } from './LevelMenu.tsx';
import { MapExportMenu } from './MapExportMenu.tsx';
import { MapSwitch } from './MapSwitch.tsx';
import { MapTools } from './MapTools.tsx';
import { RelationsSwitch } from './RelationsSwitch.tsx';

interface MapBarProps {
  mapKey: string;
  map: MindMap;
  /** Another place than this bar chooses which map shows. */
  chosenElsewhere?: boolean;
}

/**
 * Visits every node the walk reaches; the result is never below 0.
 */
function deepestLevel(map: MindMap): number {
  let deepest = 0;
  walkMapNodes(map, (_, { depth }) => {
    deepest = Math.max(deepest, depth);
  });
  return deepest;
}

/** The map's name and what can be done with it as a whole. */
export function MapBar({ mapKey, map, chosenElsewhere }: MapBarProps) {
  // Counted again only when another map object comes in; a map changed in place would keep its old
  // depth.
  const depth = useMemo(() => deepestLevel(map), [map]);
  const width = useCardWidth(map.set);
  const on = spreadOut.use();
  // Governs only the button that adds a card; the other controls are drawn either way.
  const mayWrite = useMayDo('operate');
  return (
    <MapTools>
      {!chosenElsewhere && <MapSwitch map={map} />}
      <RelationsSwitch mapKey={mapKey} on={false} />
      {mayWrite && (
        <button
          type="button"
          className="map-pill brief"
          title={tx('新建卡片')}
          onClick={() => {
            // Worked out once, before the card is added: the function passed on merely hands this
            // place back, however often it is called.
            const place = newCardPlace({ map: () => map }, mapKey);
            addTopicCard(mapKey, () => place, newNodeTitle());
          }}
        >
          <Plus size={14} aria-hidden />
          <span>{tx('卡片')}</span>
        </button>
      )}
      <LevelMenu mk={mapKey} depth={depth} spread={{ on, set: spreadOut.set }} />
      <MapExportMenu
        mk={mapKey}
        image={async () => (await import('../export/picture.tsx')).exportTreePicture(map, width, on)}
      />
      <CardWidthPopover set={map.set} value={width} />
      <CardSizeButton className="map-pill roomy" />
    </MapTools>
  );
}
