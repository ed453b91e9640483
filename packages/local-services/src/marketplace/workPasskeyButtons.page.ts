const ES256 = -7;

export default function workPasskeyButtons(): void {
  onPress("create", "Created", (name) =>
    navigator.credentials.create({
      publicKey: {
        challenge: randomBytes(),
        rp: { name: location.hostname },
        user: { id: new TextEncoder().encode(name), name, displayName: name },
        pubKeyCredParams: [{ type: "public-key", alg: ES256 }],
        authenticatorSelection: { residentKey: "required" },
      },
    }),
  );
  onPress("use", "Used", () => navigator.credentials.get({ publicKey: { challenge: randomBytes() } }));
}

function onPress(id: string, done: string, ask: (value: string) => Promise<Credential | null>): void {
  const button = document.querySelector<HTMLButtonElement>(`#${id}`);
  button?.addEventListener("click", async () => {
    const outcome = await ask(button.value).then(
      (credential) => `${done} ${credential?.id}`,
      (error: Error) => `Failed: ${error.name}`,
    );
    document.getElementById("outcome")?.replaceChildren(outcome);
  });
}

const randomBytes = () => crypto.getRandomValues(new Uint8Array(32));
