@node "%~dp0quarn" %*
