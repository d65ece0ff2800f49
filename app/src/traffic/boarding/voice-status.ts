import { flag, listOf, number, recordOf, text } from '../../core/readers';
import { setText } from '../../runtime/page/page-utilities';
import { appFetch } from '../../runtime/requests/app-fetch';

/** Response of GET /api/voice. Every field may be missing. */
type VoiceServiceStatus = {
  languages?: string[];
  /**
   * "prepared" plays recorded calls, "segments" joins recorded parts. In other modes, a voice model speaks the calls.
   */
  mode?: string;
  engine?: string;
  count?: number;
  ready?: boolean;
  trained?: boolean;
  english?: { ready?: boolean; pilot?: { steps?: number } };
};

const readStatus = recordOf<VoiceServiceStatus>({
  languages: listOf(text),
  mode: text,
  engine: text,
  count: number,
  ready: flag,
  trained: flag,
  english: recordOf<NonNullable<VoiceServiceStatus['english']>>({ ready: flag, pilot: recordOf({ steps: number }) }),
});

const LANGUAGES: Readonly<Record<string, string | undefined>> = { zh: '中文', en: '英文', nan: '台語' };
const POLL_MS = 30_000;
const PREPARED_POLL_MS = 60_000; // prepared recordings are added by hand, so they seldom change

/** Shows in the settings and in the list of sources which voice is used. Stops at the first failed request. */
export function watchVoiceStatus(airport: string): { dispose(): void } {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const disposal = new AbortController();

  async function poll(): Promise<void> {
    const status = await fetchStatus();
    if (!status || disposal.signal.aborted) return;
    showStatus(status);
    const delayMs = pollDelayMs(status);
    if (delayMs !== undefined) timer = setTimeout(() => void poll(), delayMs);
  }

  /** Returns undefined if the request fails. The page then keeps the texts that it shows. */
  async function fetchStatus(): Promise<VoiceServiceStatus | undefined> {
    try {
      const response = await appFetch(`/api/voice?airport=${encodeURIComponent(airport)}`, { signal: disposal.signal });
      return response.ok ? (readStatus(await response.json()) ?? {}) : undefined;
    } catch {
      return undefined;
    }
  }

  void poll();
  return {
    dispose() {
      disposal.abort();
      clearTimeout(timer);
    },
  };
}

function showStatus(status: VoiceServiceStatus): void {
  if (status.languages) {
    const names = status.languages.map((code) => LANGUAGES[code] ?? code).join('、');
    document.getElementById('boarding-sound')?.setAttribute('title', `啟用新登機通知：提示音、${names}依序播放`);
  }
  setText(document.getElementById('voice-model-note'), voiceNote(status));
}

/**
 * Returns when to request the status again. Undefined for a voice model that is ready, because it no longer changes.
 */
function pollDelayMs({ mode, ready }: VoiceServiceStatus): number | undefined {
  if (mode === 'prepared') return PREPARED_POLL_MS;
  const isVoiceModelReady = mode !== 'segments' && ready;
  return isVoiceModelReady ? undefined : POLL_MS;
}

function voiceNote({ mode, engine, count = 0, ready, trained, english }: VoiceServiceStatus): string {
  if (mode === 'segments') {
    return `已啟用 ${count} 個共用片段，依航空公司、班號數字、目的地與登機位置組合廣播。缺少片段時顯示播報文字。`;
  }
  if (mode === 'prepared') {
    const files = engine === 'managed-audio' ? '廣播音檔' : '中英模型音檔（中文參考音色、英文微調音色）';
    return `已啟用 ${count} 則${files}。僅播報完全相符的班號、目的地與登機門；未製作的航班只顯示播報文字。`;
  }
  const trainingSteps = english?.pilot?.steps;
  const training = trainingSteps ? ` · ${trainingSteps} 步完整廣播微調` : '';
  const englishVoice = english?.ready ? `整句生成${training}` : '備援語音';
  if (!ready) return `中文廣播：參考音色模型未就緒；英文：${englishVoice}。語音服務尚未連接，不使用系統語音。`;
  const chineseVoice = trained ? 'Qwen3-TTS 微調模型' : 'Qwen3-TTS 參考音色';
  return `中文廣播：${chineseVoice}；英文：${englishVoice}。使用上傳錄音的參考音色。`;
}
