/** For an endpoint that doesn't say: by custom the older transport's address ends in "/sse". */
export const likelyTransportOf = (url: string) => (/\/sse\/?($|[?#])/.test(url) ? "sse" : "streamable-http");
