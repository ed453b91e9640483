// Runs one *.bench.ts for bench.mjs and hands its figures back.
const { default: measure } = await import(String(process.argv[2]));
process.send?.(await measure(), () => process.exit(0));
