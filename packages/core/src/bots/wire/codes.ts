/** Where a computer takes the connections of phones and other computers to its bots. */
export const BOT_SOCKET_PATH = '/bot';

/** The host does not know this device, or no longer: whoever is told so stops trying. */
export const WS_REVOKED = 4401;
/** The device was too slow to say who it is, and may try again. */
export const WS_AUTH_TIMEOUT = 4408;
/** So often each side hears that the other is still there. */
export const WS_BEAT_MS = 15_000;
