// The scene library.
