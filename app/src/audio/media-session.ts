const ARTWORK: MediaImage[] = [{ src: '/static/brand/app-icon-20261030-512.png', sizes: '512x512', type: 'image/png' }];
const MEDIA_ACTIONS = ['play', 'pause', 'stop'] as const;

type MediaTexts = { title: string; artist: string; album: string };
/** `navigator.audioSession`, which not every browser has. Its type "playback" marks the sound as media. */
type AudioSession = { type: string };
type MediaNavigator = { mediaSession?: MediaSession; audioSession?: AudioSession };

export type MediaSessionOptions = Partial<MediaTexts> & {
  navigator?: MediaNavigator;
  Metadata?: typeof MediaMetadata | undefined;
  artwork?: MediaImage[];
  /** Whether the sound is a live stream, which has no duration. */
  live?: boolean;
  /**
   * The client with the highest priority owns the media controls. Live stream 4, boarding announcements 3, stations and
   * trains 2, terminal music 1.
   */
  priority?: number;
  onPlay?: () => void;
  onPause?: () => void;
};

export type MediaSessionClient = ReturnType<typeof createMediaSessionClient>;

/** Clients that have called `update` and not yet `release`. One of them owns the system's media controls. */
const clients = new Set<MediaSessionClient>();
let controlsOwner: MediaSessionClient | undefined;
let registrationCount = 0;
let pausedBySystem = new Set<MediaSessionClient>();
let interceptPlay: (() => boolean) | undefined;

export const hasMediaSessionOwner = (): boolean => controlsOwner !== undefined;

/**
 * Runs `intercept` when the user presses play in the media controls. If it returns true, the page's paused sounds stay
 * paused. Returns a function that removes `intercept`.
 */
export function setMediaPlayInterceptor(intercept: () => boolean): () => void {
  interceptPlay = intercept;
  return () => {
    if (interceptPlay === intercept) interceptPlay = undefined;
  };
}

/** Among clients of the same priority, the one that was registered last wins. */
function hasPrecedence(client: MediaSessionClient, other: MediaSessionClient): boolean {
  if (client.priority !== other.priority) return client.priority > other.priority;
  return client.order > other.order;
}

function chooseOwner(): void {
  let nextOwner: MediaSessionClient | undefined;
  for (const client of clients) if (!nextOwner || hasPrecedence(client, nextOwner)) nextOwner = client;
  if (nextOwner !== controlsOwner) {
    const previousOwner = controlsOwner;
    controlsOwner = nextOwner;
    previousOwner?.deactivate();
    nextOwner?.activate();
  }
  controlsOwner?.refresh();
}

function onSystemPause(): void {
  const playingClients = [...clients].filter((client) => client.isPlaying);
  pausedBySystem = new Set(playingClients);
  const mayOwnerBeStarting = playingClients.length === 0;
  if (mayOwnerBeStarting) controlsOwner?.pauseFromControl();
  for (const client of playingClients) client.pauseFromControl();
}

function onSystemPlay(): void {
  const clientsToResume = pausedBySystem;
  pausedBySystem = new Set();
  if (interceptPlay?.()) return;
  if (clientsToResume.size === 0) controlsOwner?.playFromControl();
  for (const client of clientsToResume) if (clients.has(client)) client.playFromControl();
}

/** Runs a step that the browser may not support. Returns false if it throws. */
function tryTo(step: () => void): boolean {
  try {
    step();
    return true;
  } catch {
    return false;
  }
}

/**
 * Creates a client through which one of the page's sounds uses the system's media controls. The first call of `update`
 * registers the client.
 */
export function createMediaSessionClient({
  navigator: platform = navigator as MediaNavigator,
  Metadata = globalThis.MediaMetadata,
  title = '目前 POV 音效',
  artist = 'Quillbay',
  album = 'Quillbay',
  artwork = ARTWORK,
  live = false,
  priority = 1,
  onPlay,
  onPause,
}: MediaSessionOptions = {}) {
  const { mediaSession, audioSession } = platform;
  const texts: MediaTexts = { title, artist, album };
  let order = 0;
  let playing = false;
  let previousAudioType: string | undefined;

  function writeMetadata(): void {
    tryTo(() => {
      if (mediaSession && Metadata) mediaSession.metadata = new Metadata({ ...texts, artwork });
    });
  }

  function writePosition(): void {
    const position = live ? { duration: Number.POSITIVE_INFINITY, position: 0, playbackRate: 1 } : {};
    if (!tryTo(() => mediaSession?.setPositionState(position))) tryTo(() => mediaSession?.setPositionState());
  }

  const client = {
    priority,
    get order() {
      return order;
    },
    get isPlaying() {
      return playing;
    },
    playFromControl: () => onPlay?.(),
    pauseFromControl: () => onPause?.(),
    /** Takes over the system's media controls. Only `chooseOwner` may call `activate` and `deactivate`. */
    activate(): void {
      tryTo(() => {
        if (!audioSession) return;
        previousAudioType = audioSession.type;
        audioSession.type = 'playback';
      });
      writeMetadata();
      writePosition();
      for (const action of MEDIA_ACTIONS) {
        const handler = action === 'play' ? onSystemPlay : onSystemPause;
        tryTo(() => mediaSession?.setActionHandler(action, handler));
      }
    },
    deactivate(): void {
      tryTo(() => {
        if (mediaSession) mediaSession.metadata = null;
      });
      tryTo(() => {
        if (mediaSession) mediaSession.playbackState = 'none';
      });
      for (const action of MEDIA_ACTIONS) tryTo(() => mediaSession?.setActionHandler(action, null));
      tryTo(() => mediaSession?.setPositionState());
      tryTo(() => {
        if (audioSession && previousAudioType && audioSession.type === 'playback')
          audioSession.type = previousAudioType;
      });
      previousAudioType = undefined;
    },
    /** Shows "playing" in the media controls while any client plays, not only the owner. */
    refresh(): void {
      if (controlsOwner !== client) return;
      const state = [...clients].some((other) => other.isPlaying) ? 'playing' : 'paused';
      tryTo(() => {
        if (mediaSession && mediaSession.playbackState !== state) mediaSession.playbackState = state;
      });
    },
    resync(): void {
      if (controlsOwner !== client) return;
      writeMetadata();
      writePosition();
      client.refresh();
    },
    /** Changes the texts in the media controls. Undefined and null leave a text unchanged. */
    setMetadata(newTitle?: string | null, newArtist?: string | null, newAlbum?: string | null): void {
      texts.title = newTitle ?? texts.title;
      texts.artist = newArtist ?? texts.artist;
      texts.album = newAlbum ?? texts.album;
      if (controlsOwner === client) writeMetadata();
    },
    update(isPlaying: boolean): void {
      playing = isPlaying;
      if (!clients.has(client)) {
        clients.add(client);
        registrationCount += 1;
        order = registrationCount;
      }
      chooseOwner();
    },
    release(): void {
      pausedBySystem.delete(client);
      if (clients.delete(client)) chooseOwner();
    },
  };
  return client;
}
