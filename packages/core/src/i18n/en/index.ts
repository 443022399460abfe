import agentTools from './agent-tools.ts';
import appearance from './appearance.ts';
import approvals from './approvals.ts';
import assistant from './assistant.ts';
import backup from './backup.ts';
import boards from './boards.ts';
import browser from './browser.ts';
import browserAgent from './browser-agent.ts';
import browserHost from './browser-host.ts';
import cardFonts from './card-fonts.ts';
import cards from './cards.ts';
import chat from './chat.ts';
import coding from './coding.ts';
import connectors from './connectors.ts';
import controls from './controls.ts';
import corvashAcp from './corvash-acp.ts';
import corvashCatalog from './corvash-catalog.ts';
import corvashChat from './corvash-chat.ts';
import corvashCheckpoints from './corvash-checkpoints.ts';
import corvashClaude from './corvash-claude.ts';
import corvashCodex from './corvash-codex.ts';
import corvashCodexThreads from './corvash-codex-threads.ts';
import corvashHistory from './corvash-history.ts';
import corvashHost from './corvash-host.ts';
import corvashKit from './corvash-kit.ts';
import corvashPrivacy from './corvash-privacy.ts';
import corvashShells from './corvash-shells.ts';
import corvashTransfer from './corvash-transfer.ts';
import corvashTransferService from './corvash-transfer-service.ts';
import corvashTurns from './corvash-turns.ts';
import corvashUpdates from './corvash-updates.ts';
import diagrams from './diagrams.ts';
import documents from './documents.ts';
import dudor from './dudor.ts';
import editor from './editor.ts';
import exporting from './exporting.ts';
import frame from './frame.ts';
import glass from './glass.ts';
import guests from './guests.ts';
import ink from './ink.ts';
import language from './language.ts';
import library from './library.ts';
import libraryTools from './library-tools.ts';
import localModels from './local-models.ts';
import map from './map.ts';
import markdown from './markdown.ts';
import math from './math.ts';
import media from './media.ts';
import models from './models.ts';
import notebook from './notebook.ts';
import notionImport from './notion-import.ts';
import office from './office.ts';
import outsideAgents from './outside-agents.ts';
import pdf from './pdf.ts';
import pdfBands from './pdf-bands.ts';
import practice from './practice.ts';
import quickOpen from './quick-open.ts';
import reader from './reader.ts';
import relationView from './relation-view.ts';
import remote from './remote.ts';
import schedules from './schedules.ts';
import search from './search.ts';
import sessions from './sessions.ts';
import settings from './settings.ts';
import shelf from './shelf.ts';
import shell from './shell.ts';
import shortcuts from './shortcuts.ts';
import sidePane from './side-pane.ts';
import skills from './skills.ts';
import slides from './slides.ts';
import sources from './sources.ts';
import sourcesList from './sources-list.ts';
import subagents from './subagents.ts';
import sync from './sync.ts';
import syncClouds from './sync-clouds.ts';
import syncSettings from './sync-settings.ts';
import tex from './tex.ts';
import thread from './thread.ts';
import translation from './translation.ts';
import updates from './updates.ts';
import widgetViews from './widget-views.ts';
import widgets from './widgets.ts';
import zarize from './zarize.ts';

/** The built-in English dictionary: Chinese source text to English text. */
/** Only programs have something to load: pages bring the texts along. */
export const loadEnglish = async (): Promise<void> => {};

export const english: Record<string, string> = {
  ...shell,
  ...language,
  ...library,
  ...sources,
  ...frame,
  ...shortcuts,
  ...controls,
  ...appearance,
  ...settings,
  ...connectors,
  ...schedules,
  ...skills,
  ...notionImport,
  ...markdown,
  ...math,
  ...editor,
  ...notebook,
  ...diagrams,
  ...shelf,
  ...sourcesList,
  ...cards,
  ...cardFonts,
  ...media,
  ...map,
  ...reader,
  ...pdf,
  ...pdfBands,
  ...translation,
  ...documents,
  ...office,
  ...slides,
  ...quickOpen,
  ...updates,
  ...backup,
  ...approvals,
  ...assistant,
  ...relationView,
  ...agentTools,
  ...exporting,
  ...practice,
  ...ink,
  ...search,
  ...sessions,
  ...chat,
  ...tex,
  ...sync,
  ...glass,
  ...corvashPrivacy,
  ...corvashClaude,
  ...corvashAcp,
  ...corvashCodex,
  ...corvashCodexThreads,
  ...corvashKit,
  ...corvashHistory,
  ...corvashTransfer,
  ...corvashTransferService,
  ...corvashCheckpoints,
  ...corvashShells,
  ...corvashHost,
  ...corvashTurns,
  ...corvashUpdates,
  ...dudor,
  ...corvashCatalog,
  ...corvashChat,
  ...browser,
  ...browserHost,
  ...browserAgent,
  ...guests,
  ...syncSettings,
  ...syncClouds,
  ...thread,
  ...models,
  ...localModels,
  ...zarize,
  ...sidePane,
  ...boards,
  ...widgetViews,
  ...widgets,
  ...coding,
  ...libraryTools,
  ...subagents,
  ...outsideAgents,
  ...remote,
};
