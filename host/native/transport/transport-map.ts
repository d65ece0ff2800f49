import type { RoutePreviewResponse } from '../../../app/src/journeys/routes/road-responses';
import type {
  DocumentStamp,
  NativeTransportPage,
  TransportMapPosition,
} from '../../../app/src/transport/native/records';
import { createPluginEvents, type NativePlugin, type Options } from '../plugin';
import { createTransportScreen, type ScreenAction, type TravellerPosition } from './screen';

type TransportMapOptions = { page: Window; fetcher: typeof fetch; isAndroid: boolean };

/**
 * Draws the transport page natively, as the Android app does. On other platforms, the web page draws its own content.
 */
export function createNativeTransportMap({ page, fetcher, isAndroid }: TransportMapOptions): NativePlugin {
  const events = createPluginEvents();
  const traveller: TravellerPosition = { position: null, heading: null, status: '' };
  let screen: ReturnType<typeof createTransportScreen> | undefined;
  let record: NativeTransportPage | undefined;
  let newest: DocumentStamp | undefined;

  const emit = (action: ScreenAction) => events.emit('transportAction', { ...action, session: record?.session });

  function draw(change: Partial<TravellerPosition> = {}): void {
    Object.assign(traveller, change);
    if (!record) return;
    screen ??= createTransportScreen(page.document, (action) =>
      action.kind === 'route-summary' ? void measureWalk() : emit(action),
    );
    screen.show(record, traveller);
  }

  /** Requests the walk from the position to the target along the streets. */
  async function measureWalk(): Promise<void> {
    const target = record?.map.target;
    const response = await fetcher('/api/transit/route-preview', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ mode: 'walking', origin: traveller.position, destination: target }),
    }).catch(() => undefined);
    if (!response?.ok || !target) return draw({ status: '找不到步行路線' });
    const { distance_m: distance, duration_seconds: duration }: RoutePreviewResponse = await response.json();
    emit({ kind: 'route-summary', summary: { mode: 'walking', distance, duration, target, computedAt: Date.now() } });
  }

  /** Returns false for a message that arrives after a newer one. */
  function acceptStamp(options: Options): boolean {
    const { document, sequence } = options as DocumentStamp;
    if (newest?.document === document && sequence <= newest.sequence) return false;
    newest = { document, sequence };
    return true;
  }

  return {
    name: 'NativeTransportMap',
    events,
    methods: {
      renderTransportPage(options) {
        if (isAndroid && acceptStamp(options)) {
          record = options as NativeTransportPage;
          draw();
        }
        return { presented: record !== undefined };
      },
      closeTransportPage(options) {
        if (!acceptStamp(options)) return;
        record = undefined;
        screen?.hide();
        draw({ position: null, heading: null, status: '' });
      },
      positionTransportMap(options) {
        const { status, clear, position } = options as TransportMapPosition;
        draw({ status, position: clear ? null : (position ?? traveller.position) });
      },
      headingTransportMap: ({ heading }) => draw({ heading: typeof heading === 'number' ? heading : null }),
    },
  };
}
