// The token of the daemon. It comes in the address behind `#`, which browsers never send anywhere.

/** Taken out of the address first of all, so that no link that is copied carries it. */
export function takeTokenFromAddress(): void {
  const token = new URLSearchParams(location.hash.slice(1)).get('token');
  if (!token) return;
  history.replaceState(history.state, '', location.pathname + location.search);
  rememberToken(token);
}

export function readToken(): string | undefined {
  return sessionStorage.getItem(KEY) ?? undefined;
}

export function rememberToken(token: string): void {
  sessionStorage.setItem(KEY, token);
}

/** Another tab of the same daemon may know it. */
export function askOtherTabs(patienceMs = 300): Promise<string | undefined> {
  return new Promise(resolve => {
    const answer = (token: string | undefined) => {
      clearTimeout(timer);
      channel.close();
      resolve(token);
    };
    const channel = new BroadcastChannel(KEY);
    const timer = setTimeout(() => answer(undefined), patienceMs);
    channel.onmessage = ({ data }) => {
      if (typeof data?.token === 'string') answer(data.token);
    };
    channel.postMessage('ask');
  });
}

/** Only pages of the daemon's own address hear this channel. */
export function answerOtherTabs(): void {
  const channel = new BroadcastChannel(KEY);
  channel.onmessage = ({ data }) => {
    const token = readToken();
    if (data === 'ask' && token) channel.postMessage({ token });
  };
}

const KEY = 'tarn-token';
