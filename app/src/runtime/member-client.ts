// Not built yet: the member account. Nobody is signed in and the service never answers.

export type MemberState = {
  /** A first answer or failure has arrived. */
  ready: boolean;
  available: boolean;
  member?: { email: string; settings?: unknown; settings_version?: number };
  pending?: boolean;
  csrf?: string;
};
export type MemberClient = {
  readonly state: MemberState;
  /** Calls the listener at once, then after every change. */
  subscribe(listener: (state: MemberState) => void): () => void;
  /** Posts to the member service; a failure's message is the sentence to show. */
  request(path: string, body: unknown, method?: string): Promise<unknown>;
  /** The account changed here: the app's other pages look again. */
  changed(): unknown;
};

const client: MemberClient = {
  state: { ready: false, available: false },
  subscribe(listener) {
    listener(client.state);
    return () => {};
  },
  async request() {
    throw new Error('會員服務尚未完成設定。');
  },
  changed() {},
};

export const getMemberClient = (): MemberClient => client;
