import type { DialogAction, Dialogs } from './dialogs';
import type { DeviceFiles } from './packages/device-files';
import { type NativePlugin, nativeError } from './plugin';

type ShareOptions = {
  page: Window;
  dialogs: Dialogs;
  files: DeviceFiles;
  fetcher: typeof fetch;
  apiBaseUrl(): Promise<string>;
};

const CANCELED = 'Share canceled';

/**
 * Shares texts and images by the browser's share dialog. If the browser has none, shows a native dialog instead.
 * Rejects if the user cancels.
 */
export function createShare({ page, dialogs, files, fetcher, apiBaseUrl }: ShareOptions): NativePlugin {
  async function readFile(uri: string, index: number): Promise<File> {
    const response = await fetcher(files.toPageUrl(uri));
    if (!response.ok) throw nativeError('找不到要分享的檔案。', 'FILE_NOT_FOUND');
    const content = await response.blob();
    return new File([content], `quillbay-${index + 1}.${content.type.split('/')[1] ?? 'png'}`, { type: content.type });
  }

  /** Opens the browser's share dialog. Returns false if that is not possible. */
  async function shareByBrowser(data: ShareData): Promise<boolean> {
    const { navigator } = page;
    if (!navigator.canShare?.(data)) return false;
    try {
      await navigator.share(data);
      return true;
    } catch (error) {
      if ((error as Error).name === 'AbortError') throw nativeError(CANCELED, 'CANCELED', error);
      return false; // the browser refuses, for example because the click was too long ago: use the native dialog
    }
  }

  async function shareByDialog(title: string, { text = '', url = '', files: pictures = [] }: ShareData): Promise<void> {
    const words = [text, url].filter(Boolean).join('\n');
    const previews = pictures.map((picture) => {
      const image = dialogs.createElement('img');
      image.src = URL.createObjectURL(picture);
      image.alt = picture.name;
      return { image, picture };
    });
    const actions: DialogAction<string>[] = previews.map(({ image, picture }) => ({
      label: '儲存圖片',
      run: () => {
        const link = dialogs.createElement('a');
        link.href = image.src;
        link.download = picture.name;
        link.click();
        return 'save';
      },
    }));
    const copy = async () => {
      await page.navigator.clipboard.writeText(words).catch((cause) => {
        throw new Error('瀏覽器不允許複製，請手動選取文字。', { cause });
      });
      return 'copy';
    };
    if (words) actions.push({ label: url ? '複製文字與連結' : '複製文字', main: true, run: copy });
    const chosen = await dialogs.open({ title, text: words, parts: previews.map(({ image }) => image), actions });
    // wait, because a download may still read the image
    for (const { image } of previews) setTimeout(() => URL.revokeObjectURL(image.src), 10_000);
    if (!chosen) throw nativeError(CANCELED, 'CANCELED');
  }

  return {
    name: 'Share',
    methods: {
      async share({ title, text, url, files: uris = [], dialogTitle }) {
        if (!title && !text && !url && !(uris as unknown[]).length)
          throw nativeError('沒有可以分享的內容。', 'INVALID_ARGUMENT');
        const pictures = await Promise.all((uris as string[]).map(readFile));
        // The API server's address works only inside the app, so links to it are replaced by links to this host.
        const origin = await apiBaseUrl();
        const atHost = (words: unknown) => String(words).replaceAll(origin, page.location.origin);
        const data: ShareData = {
          ...(title ? { title: String(title) } : {}),
          ...(text ? { text: atHost(text) } : {}),
          ...(url ? { url: atHost(url) } : {}),
          ...(pictures.length ? { files: pictures } : {}),
        };
        if (!(await shareByBrowser(data))) await shareByDialog(String(dialogTitle || title || '分享'), data);
        return {};
      },
    },
  };
}
