/**
 * Wires two buttons of a page to the browser's passkey calls. "create" makes a passkey and leaves
 * its id in a cookie, and "use" reads that id back to name the passkey it asks for. Both go
 * through onPress, which writes the outcome into the page as text.
 */
const ES256 = -7;

export default function workPasskeyButtons(): void {
  onPress("create", "Created", (name) =>
    navigator.credentials
      .create({
        publicKey: {
          challenge: randomBytes(),
          rp: { name: location.hostname },
          user: { id: new TextEncoder().encode(name), name, displayName: name },
          pubKeyCredParams: [{ type: "public-key", alg: ES256 }],
          authenticatorSelection: { residentKey: "required" },
        },
      })
      .then(remember),
  );
  onPress("use", "Used", () =>
    navigator.credentials.get({ publicKey: { challenge: randomBytes(), allowCredentials: remembered() } }),
  );
}

/** A marketplace asks for an account's passkeys by their ids. This one keeps the last id in a cookie. */
function remember(credential: Credential | null): Credential | null {
  // biome-ignore lint/suspicious/noDocumentCookie: the cookie must be there before the outcome is shown
  if (credential) document.cookie = `passkey=${credential.id}; Max-Age=31536000`;
  return credential;
}

function remembered(): PublicKeyCredentialDescriptor[] {
  const id = /passkey=([\w-]+)/.exec(document.cookie)?.[1];
  // An empty list lets the browser offer any passkey it can find for this host by itself, which
  // works because creation requires a resident key.
  if (!id) return [];
  // The id is base64url, but atob reads the standard alphabet, so "a-b_" has to become "a+b/"
  // first.
  const bytes = atob(id.replaceAll("-", "+").replaceAll("_", "/"));
  return [{ type: "public-key", id: Uint8Array.from(bytes, (byte) => byte.charCodeAt(0)) }];
}

function onPress(id: string, done: string, ask: (value: string) => Promise<Credential | null>): void {
  const button = document.querySelector<HTMLButtonElement>(`#${id}`);
  button?.addEventListener("click", async () => {
    // A refusal becomes text too, such as "Failed: NotAllowedError".
    const outcome = await ask(button.value).then(
      (credential) => `${done} ${credential?.id}`,
      (error: Error) => `Failed: ${error.name}`,
    );
    document.getElementById("outcome")?.replaceChildren(outcome);
  });
}

const randomBytes = () => crypto.getRandomValues(new Uint8Array(32));
