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

/** A shared picture, and the address by which the page can show or download it. */
type Picture = { name: string; objectUrl: string };

const CANCELED = 'Share canceled';
/** Pictures are kept for this long after the dialog was closed, because a download may still be reading them. */
const DOWNLOAD_MS = 10_000;

/**
 * Shares texts and images by the browser's share dialog. If the browser has none, shows a native dialog instead.
 * Rejects if the user cancels.
 */
export function createShare({ page, dialogs, files, fetcher, apiBaseUrl }: ShareOptions): NativePlugin {
  async function readFile(uri: string, index: number): Promise<File> {
    const response = await fetcher(files.toPageUrl(uri));
    if (!response.ok) throw nativeError('找不到要分享的檔案。', 'FILE_NOT_FOUND');
    const content = await response.blob();
    const { type } = content;
    const extension = type.split('/')[1] ?? 'png';
    return new File([content], `quillbay-${index + 1}.${extension}`, { type });
  }

  /** Opens the browser's share dialog. Returns false if that is not possible, so that the caller shows another one. */
  async function shareByBrowser(data: ShareData): Promise<boolean> {
    const { navigator } = page;
    if (!navigator.canShare?.(data)) return false;
    try {
      await navigator.share(data);
      return true;
    } catch (error) {
      if ((error as Error).name === 'AbortError') throw nativeError(CANCELED, 'CANCELED', error);
      return false; // the browser refuses to share, for example because the click was too long ago
    }
  }

  function createPreview({ name, objectUrl }: Picture): HTMLImageElement {
    const preview = dialogs.createElement('img');
    preview.src = objectUrl;
    preview.alt = name;
    return preview;
  }

  function downloadPicture({ name, objectUrl }: Picture): void {
    const link = dialogs.createElement('a');
    link.href = objectUrl;
    link.download = name;
    link.click();
  }

  async function copyText(text: string): Promise<void> {
    await page.navigator.clipboard.writeText(text).catch((cause) => {
      throw new Error('瀏覽器不允許複製，請手動選取文字。', { cause });
    });
  }

  /** Shows what is shared in a dialog, with buttons to save the pictures and to copy the text. */
  async function shareByDialog(title: string, { text, url, files: sharedFiles = [] }: ShareData): Promise<void> {
    const pictures = sharedFiles.map((file) => ({ name: file.name, objectUrl: URL.createObjectURL(file) }));
    const actions: DialogAction<'saved' | 'copied'>[] = pictures.map((picture) => ({
      label: '儲存圖片',
      run: () => {
        downloadPicture(picture);
        return 'saved';
      },
    }));
    const textWithLink = [text, url].filter(Boolean).join('\n');
    if (textWithLink)
      actions.push({
        label: url ? '複製文字與連結' : '複製文字',
        main: true,
        run: async () => {
          await copyText(textWithLink);
          return 'copied' as const;
        },
      });

    const result = await dialogs.open({ title, text: textWithLink, parts: pictures.map(createPreview), actions });
    for (const { objectUrl } of pictures) setTimeout(() => URL.revokeObjectURL(objectUrl), DOWNLOAD_MS);
    if (!result) throw nativeError(CANCELED, 'CANCELED');
  }

  return {
    name: 'Share',
    methods: {
      async share({ title, text, url, files: uris = [], dialogTitle }) {
        const hasContent = title || text || url || (uris as string[]).length > 0;
        if (!hasContent) throw nativeError('沒有可以分享的內容。', 'INVALID_ARGUMENT');

        const pictures = await Promise.all((uris as string[]).map(readFile));
        const apiOrigin = await apiBaseUrl();
        /** Lets links lead to this host, because the API server's address works only inside the app. */
        const replaceApiOrigin = (value: unknown) => String(value).replaceAll(apiOrigin, page.location.origin);
        const data: ShareData = {
          ...(title ? { title: String(title) } : {}),
          ...(text ? { text: replaceApiOrigin(text) } : {}),
          ...(url ? { url: replaceApiOrigin(url) } : {}),
          ...(pictures.length > 0 ? { files: pictures } : {}),
        };
        const isShared = await shareByBrowser(data);
        if (!isShared) await shareByDialog(String(dialogTitle || title || '分享'), data);
        return {};
      },
    },
  };
}
