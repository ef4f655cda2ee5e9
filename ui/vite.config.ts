import { spawn } from "node:child_process";
import { once } from "node:events";
import react from "@vitejs/plugin-react";
import type { Plugin } from "vite";
import { defineConfig } from "vitest/config";
import { pdf } from "./bau/pdf";
import { ikonenFuerPlugins, nurEigeneIkonen, nurWoff2, schriftenVoraus } from "./bau/schriften";

/** `npm run probe`: the pages as they are being written, with the whole program behind them. */
const programm: Plugin = {
  name: "programm",
  async config() {
    const lauf = spawn("../build/bin/tamrek-probe", ["--serve", "0"], { stdio: ["pipe", "pipe", "inherit"] });
    const [zeile] = (await once(lauf.stdout, "data")) as [Buffer];
    const { serve: target } = JSON.parse(zeile.toString()) as { serve: string };
    return { server: { proxy: { "/aufruf": { target, changeOrigin: true, headers: { origin: target } } } } };
  },
};

export default defineConfig(({ mode, command }) => ({
  // Relative, because the window serves the files from its own scheme.
  base: "./",
  plugins: [react(), ikonenFuerPlugins, schriftenVoraus, ...pdf, ...(mode === "probe" ? [programm] : [])],
  css: { postcss: { plugins: [nurWoff2, ...(command === "build" ? [nurEigeneIkonen] : [])] } },
  server: { hmr: false },
  build: {
    target: "es2022",
    // The window's engine knows some properties only by its own names, such as the one against marking text.
    cssTarget: "safari18",
    // One style sheet for all views: index.html names it, and no view flashes
    // unstyled while its chunk arrives.
    cssCodeSplit: false,
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 900,
    rollupOptions: {
      output: {
        chunkFileNames: ({ name }) => `assets/${name.toLowerCase()}-[hash].js`,
        assetFileNames: ({ names }) =>
          names.includes("style.css") ? "assets/index-[hash][extname]" : "assets/[name]-[hash][extname]",
      },
    },
  },
  // A busy machine takes a minute for what is instant elsewhere.
  test: {
    environment: "jsdom",
    include: ["src/**/*.test.{ts,tsx}"],
    setupFiles: ["bau/node18.ts"],
    testTimeout: 300_000,
    maxWorkers: 4, // as many as the whole suite reckons with
  },
}));
