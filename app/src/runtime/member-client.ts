// Not built yet: the member account. Nobody is signed in and the service never answers.

export type MemberState = {
  /** A first answer or failure has arrived. */
  ready: boolean;
  available: boolean;
  member?: { email: string; settings?: unknown; settings_version?: number };
  pending?: boolean;
  csrf?: string;
};
export type MemberClient = { subscribe(listener: (state: MemberState) => void): () => void };

const client: MemberClient = {
  subscribe(listener) {
    listener({ ready: false, available: false });
    return () => {};
  },
};

export const getMemberClient = (): MemberClient => client;
